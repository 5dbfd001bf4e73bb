// Finds out whether the images of a focus stack store light by levels in proportion to it, or by levels made for
// screens, which lift what is dark. Blur leaves an outline at its place only in proportion to light. In levels made for
// screens, it moves the outline towards the darker side, as if the object had grown or shrunk.
#pragma once
#include <opencv2/core.hpp>
#include <vector>

#include "platform/packed_dib.h"

// Returns the light that a level made for screens stands for. Both are from 0 to 1.
constexpr float edf_light(float level) {
  return level * (level * (level * 0.3053f + 0.6822f) + 0.0125f);
}

class EdfTone {
 public:
  void add(const PackedDib& image);  // adds the next image of the stack, which has 24 bits
  // Whether the images clearly have levels made for screens.
  bool for_screens() const;

 private:
  // Small copies of the images, with a mean of 1: of their levels, and of the light that these would stand for if they
  // were made for screens.
  std::vector<cv::Mat1d> levels_, light_;
};
