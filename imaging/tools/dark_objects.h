// What is darker than the ground.
#pragma once
#include <opencv2/core.hpp>

enum class Threshold {
  Otsu,
  // Half way between the medians of both sides. Otsu's follows the few darkest parts, such as nuclei, and may lie
  // within what is paler.
  Between,
};

// grey: 8 bits. 255 where there are objects. The dark surround of a picture that was taken through an eyepiece is
// ground, and so is a panorama's margin. Their levels don't count: the threshold is that of the picture within.
cv::Mat dark_objects(const cv::Mat& grey, Threshold);
