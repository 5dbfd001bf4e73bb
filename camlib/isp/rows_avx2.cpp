#include <immintrin.h>

#include "camlib/isp/rows.h"

#pragma GCC target("arch=x86-64-v3")
#define ROW_BYTES 32
#define ROW_SET kRowsAvx2
#define ROW_SET_NAME "AVX2"
#include "camlib/isp/row_ops.inl"
