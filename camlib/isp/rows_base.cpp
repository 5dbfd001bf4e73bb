// The loops of rows.h for processors without AVX2. Every x86-64 processor can run them.
#include <immintrin.h>

#include "camlib/isp/rows.h"

#define ROW_BYTES 16
#define ROW_SET kRowsBase
#define ROW_SET_NAME "x86-64"
#include "camlib/isp/row_ops.inl"
