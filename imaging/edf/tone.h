// Finds out whether the images of a focus stack are linear, with pixel values in proportion to light, or gamma-encoded
// for screens. In gamma-encoded images, blur moves outlines towards the darker side, so that bright objects seem to
// grow and dark ones to shrink. In linear images, outlines stay in place.
#pragma once
#include <opencv2/core.hpp>
#include <vector>

#include "platform/packed_dib.h"

// Returns the light that a gamma-encoded pixel value stands for. Both are from 0 to 1. The polynomial is close to sRGB,
// and much faster than a power.
constexpr float edf_light(float level) {
  return level * (level * (level * 0.3053f + 0.6822f) + 0.0125f);
}

class EdfTone {
 public:
  void add(const PackedDib& image);  // adds the next image of the stack, which has 24 bits
  // Whether the images are clearly gamma-encoded.
  bool gamma_encoded() const;

 private:
  // Small copies of the images, each scaled to a mean of 1. Those in levels_ are made from the pixel values as they
  // are, those in light_ from the same values after edf_light has decoded them.
  std::vector<cv::Mat1d> levels_, light_;
};
