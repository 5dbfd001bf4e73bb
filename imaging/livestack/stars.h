// Finds the stars of a picture.
#pragma once
#include <opencv2/core.hpp>
#include <vector>

#include "imaging/livestack/settings.h"

namespace livestack {

constexpr size_t kMostStars = 1000;  // at most this many stars are returned, the brightest ones

// Returns the stars, the brightest first, and none near the border. grey is CV_8UC1, and the median prefilter changes
// it.
std::vector<cv::Point2f> DetectStars(cv::Mat& grey, const StarOptions&);

}  // namespace livestack
