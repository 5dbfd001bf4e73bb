// The grey picture that all registration works on.
#pragma once
#include <opencv2/imgproc.hpp>

namespace livestack {

// Returns a grey picture of 8 bits. The three samples of a pixel always have the weights 0.299, 0.587 and 0.114,
// whether their order is red, green, blue or the reverse.
inline cv::Mat grey_of(const cv::Mat& colour) {
  cv::Mat grey;
  cv::cvtColor(colour, grey, cv::COLOR_RGB2GRAY);
  if (grey.depth() == CV_16U) grey.convertTo(grey, CV_8U, 1.0 / 256);
  return grey;
}

}  // namespace livestack
