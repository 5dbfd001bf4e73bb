#define ROW_SET kRowsBase
#define ROW_SET_NAME "x86-64"
#include "camlib/isp/row_ops.inl"
