// ROW_FUNCTION before a function: it is compiled for several generations of processors, and the best one runs. For the
// inner loops over a row, in folders marked FAST. Results do not differ: nothing here contracts or reorders
// floating-point arithmetic.
#pragma once

#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__)  // that sanitizer is not ready when the choice is made
#define ROW_FUNCTION __attribute__((target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default")))
#else
#define ROW_FUNCTION
#endif
