#include "imaging/edf/geometry.h"

#include <algorithm>

int64_t edf_padded_side(int64_t n) {
  int64_t best = INT64_MAX;
  for (const int64_t odd : {1, 3, 5, 7, 9, 15, 21, 25, 27}) {
    int64_t side = odd * 4;
    while (side < n + 4) side *= 2;
    best = std::min(best, side);
  }
  return best;
}

int edf_reflect(int i, int n) {
  if (n == 1) return 0;
  while (i < 0 || i >= n) i = i < 0 ? -i : 2 * (n - 1) - i;
  return i;
}

EdfGeometry::EdfGeometry(int width, int height)
    : image{width, height},
      plane{static_cast<int>(edf_padded_side(width)), static_cast<int>(edf_padded_side(height))},
      margin(std::min((plane.width - width) / 2, (plane.height - height) / 2)),
      levels{plane, {plane.width / 2, plane.height / 2}} {
  const auto half = [](int side) { return (side / 2 + 1) / 2 * 2; };
  while (levels.back() != EdfSize{2, 2}) levels.push_back({half(levels.back().width), half(levels.back().height)});
  count = static_cast<int>(levels.size()) - 1;
  levels.push_back(levels.back());
}
