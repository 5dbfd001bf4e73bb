// Makes rows of 24-bit pixels grey, mirrored and negative in a single pass.
#pragma once
#include <cstdint>

namespace quorlan {

struct RowSettings {
  bool grey = false, mirror = false, negative = false;
  bool any() const { return grey || mirror || negative; }
};

// Changes one row. `to` may be the same as `from` unless the row is mirrored. In all other cases the two rows must not
// overlap.
using RowFunction = void (*)(uint8_t* to, const uint8_t* from, int width);
// The first function returns the fastest way for this processor, and the second one a plain way with the same result.
RowFunction row_function(const RowSettings& settings);
RowFunction plain_row_function(const RowSettings& settings);

}  // namespace quorlan
