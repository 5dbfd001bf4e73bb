// Finds the stars of a picture.
#pragma once
#include <opencv2/core.hpp>
#include <vector>

#include "imaging/livestack/settings.h"

namespace livestack {

constexpr size_t kMostStars = 1000;  // the brightest

// The brightest first, none near the border. grey: CV_8UC1; the median prefilter changes it.
std::vector<cv::Point2f> DetectStars(cv::Mat& grey, const StarOptions&);

}  // namespace livestack
