// What is darker than the ground, or brighter.
#pragma once
#include <opencv2/core.hpp>

// grey: 8 bits. 255 where there are objects. The dark surround of a picture that was taken through an eyepiece is
// ground, and so are its levels: the threshold is that of the field of view.
cv::Mat dark_objects(const cv::Mat& grey);

// The highest level of the darker pixels: Otsu's, moved half way between the medians of both sides. Means would follow
// the few darkest parts, such as nuclei, and lay the level within what is paler. inside: not 0 where pixels count;
// empty: all.
int level_between(const cv::Mat& grey, const cv::Mat& inside = {});
