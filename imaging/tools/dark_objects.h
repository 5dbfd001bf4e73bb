// What is darker than the ground.
#pragma once
#include <opencv2/core.hpp>

// grey: 8 bits. 255 where there are objects. The dark surround of a picture that was taken through an eyepiece is
// ground, and so are its levels: the threshold is that of the field of view.
cv::Mat dark_objects(const cv::Mat& grey);
