// Finds the stars of a picture.
#pragma once
#include <opencv2/core.hpp>
#include <vector>

#include "imaging/livestack/settings.h"

namespace livestack {

constexpr size_t kMostStars = 1000;  // the brightest

// grey: CV_8UC1; the median prefilter changes it. None near the border. A star's size is that of the largest pattern
// of a descriptor that fits around it.
std::vector<cv::KeyPoint> DetectStars(cv::Mat& grey, const StarOptions&);

}  // namespace livestack
