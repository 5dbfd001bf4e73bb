// Makes rows of 24-bit pixels grey, mirrored and negative in a single pass.
#pragma once
#include <cstdint>

namespace quorlan {

struct RowSettings {
  bool grey = false, mirror = false, negative = false;
  bool any() const { return grey || mirror || negative; }
};

// Changes one row. `to` may equal `from` unless the row is mirrored. Otherwise the two must not overlap.
using RowFunction = void (*)(uint8_t* to, const uint8_t* from, int width);
// Return the fastest function for this processor, and a plain one with the same result.
RowFunction row_function(const RowSettings& settings);
RowFunction plain_row_function(const RowSettings& settings);

}  // namespace quorlan
