// The grey picture that all registration works on.
#pragma once
#include <opencv2/imgproc.hpp>

namespace livestack {

// Returns a grey picture of 8 bits. The first sample of a pixel always has the weight 0.299, the second 0.587 and the
// third 0.114, even if the first one is blue.
inline cv::Mat grey_of(const cv::Mat& colour) {
  cv::Mat grey;
  cv::cvtColor(colour, grey, cv::COLOR_RGB2GRAY);
  if (grey.depth() == CV_16U) grey.convertTo(grey, CV_8U, 1.0 / 256);
  return grey;
}

}  // namespace livestack
