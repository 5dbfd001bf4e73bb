#include "imaging/bitmap/palette.h"

#include <algorithm>

namespace bitmap {

PaletteMatcher::PaletteMatcher(const DibView& view) : count_(view.colours) {
  for (int i = 0; i < count_; ++i)
    for (size_t c = 0; c < 3; ++c) entries_[c][static_cast<size_t>(i)] = view.table[4 * static_cast<size_t>(i) + c];
}

uint32_t PaletteMatcher::search(int blue, int green, int red) const {
  // Distance and index are put into one number, with the distance in the upper bits. So the least number has the index
  // of the nearest entry.
  uint32_t best = 0xFFFFFFFFu;
  for (size_t i = 0; i < static_cast<size_t>(count_); ++i) {
    const int b = entries_[0][i] - blue, g = entries_[1][i] - green, r = entries_[2][i] - red;
    best = std::min(best, static_cast<uint32_t>(b * b + g * g + r * r) << 8 | static_cast<uint32_t>(i));
  }
  return best & 255;
}

}  // namespace bitmap
