// Takes the local distortion out of a frame that lies on its reference as a whole, by a displacement for each pixel.
#pragma once
#include <opencv2/core/mat.hpp>

namespace livestack {

// Both CV_8UC3 or CV_16UC3, of one size. Slow: up to a hundred steps of a minimiser on each level of a pyramid.
cv::Mat Dewarp(const cv::Mat& reference, const cv::Mat& frame);

}  // namespace livestack
