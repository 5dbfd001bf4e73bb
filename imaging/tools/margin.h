// Finds the black margin of an image that will be part of a panorama.
#pragma once
#include <opencv2/core.hpp>

// Returns a mask that is 255 where an image of 8 bits a channel has a black margin, or an empty matrix if it has none.
cv::Mat margin_of(const cv::Mat& image);
