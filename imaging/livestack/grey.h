// The grey picture that all registration works on.
#pragma once
#include <opencv2/imgproc.hpp>

namespace livestack {

// The first sample of a pixel weighs 0.299, whatever its colour.
inline cv::Mat grey_of(const cv::Mat& colour) {
  cv::Mat grey;
  cv::cvtColor(colour, grey, cv::COLOR_RGB2GRAY);
  return grey;
}

}  // namespace livestack
