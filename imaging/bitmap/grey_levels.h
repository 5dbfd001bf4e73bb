// 8-bit images as numbers, for operations that ask what is bright.
#pragma once
#include "imaging/bitmap/pixels.h"

namespace bitmap {

// With a full table the pixels are the levels themselves, whatever their colours. With a shorter one a level is the red
// part of the pixel's colour, and is stored as the entry next to that grey.
struct GreyLevels {
  explicit GreyLevels(const PackedDib& image);
  bool plain;
  int lowest = 0, highest = 255;
  ByteTable levels;   // of each pixel value
  ByteTable indexes;  // for each level
  // How far a percentage reaches into the range.
  int part(int percent) const { return std::clamp(percent, 0, 100) * (highest - lowest) / 100; }
};

}  // namespace bitmap
