// Sizes that all steps of focus stacking share: the padded plane that an image lies in, and the levels of its pyramid.
#pragma once
#include <cstddef>
#include <vector>

#include "platform/types.h"

// Returns the least number that is at least n + 4, a multiple of 4, and a power of 2 times 1, 3, 5, 7, 9, 15, 21, 25 or
// 27.
int64_t edf_padded_side(int64_t n);

// Returns i if it is in 0..n-1. An index outside is reflected at the first and last element until it lies inside.
int edf_reflect(int i, int n);

struct EdfSize {
  int width = 0, height = 0;
  size_t area() const { return static_cast<size_t>(width) * static_cast<size_t>(height); }
  bool operator==(const EdfSize&) const = default;
};

// Returns the least number of rows for which a thread of its own is worth while.
inline int edf_band(int width) {
  return 1 + 100000 / width;
}

struct EdfGeometry {
  EdfGeometry(int width, int height);
  EdfSize image, plane;
  // The image lies in a larger plane, at this distance from the plane's left and bottom edges. Around the image, the
  // plane contains its mirror image.
  int margin;
  // Level 0 is the plane. Each further level has half the width and height of the one before, rounded up to even
  // numbers. A column or row that is added by the rounding repeats its neighbour.
  std::vector<EdfSize> levels;  // has the levels 0 to count + 1
  // Number of the level with which fusion begins. This level has 2 x 2 pixels, and so has the one after it, which is
  // the last.
  int count;
};
