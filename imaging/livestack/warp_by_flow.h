// Moves each pixel by a displacement of its own. The outermost rows and columns stay as they are.
#pragma once
#include <opencv2/core/mat.hpp>

namespace livestack {

struct Flow {  // For each pixel, the way to the place whose value it takes.
  cv::Mat1d rows, columns;
};

cv::Mat1d WarpByFlow(const cv::Mat1d& image, const Flow&);  // interpolates bilinearly
// Takes CV_8UC3 or CV_16UC3, and interpolates by natural cubic splines.
cv::Mat spline_warp(const cv::Mat& colour, const Flow&);

}  // namespace livestack
