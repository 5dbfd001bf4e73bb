// The lines that the library writes for developers: "zentrix: ...", on stderr.
#pragma once

// Sets the level, like Zentrix_put_Dbgview: 0 writes nothing, 1 errors, 2 also commands and settings.
void put_debug_level(int level);
int debug_level();
// Writes the line if `level` is at most the level of put_debug_level, or at most platform::log_level().
void debug_log(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));
