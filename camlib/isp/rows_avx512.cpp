#include <immintrin.h>

#include "camlib/isp/rows.h"

// The compiler wrongly warns that unused inputs of its own intrinsics are uninitialised.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC target("arch=x86-64-v4,avx512vbmi,prefer-vector-width=512")
#define ROW_BYTES 64
#define ROW_SET kRowsAvx512
#define ROW_SET_NAME "AVX-512"
#include "camlib/isp/row_ops.inl"
