// Makes rows of 24-bit pixels grey, mirrored and negative in a single pass.
#pragma once
#include <cstdint>

namespace quorlan {

struct RowSettings {
  bool grey = false, mirror = false, negative = false;
  bool any() const { return grey || mirror || negative; }
};

// Writes a changed copy of the row `from` to the row `to`. Both may be the same row if the function doesn't mirror.
// Rows that overlap in any other way are not allowed.
using RowFunction = void (*)(uint8_t* to, const uint8_t* from, int width);
// row_function() returns the fastest function for this processor. plain_row_function() returns one that works on every
// processor and has the same result.
RowFunction row_function(const RowSettings& settings);
RowFunction plain_row_function(const RowSettings& settings);

}  // namespace quorlan
