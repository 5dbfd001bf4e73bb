// Takes touching objects apart.
#pragma once
#include <opencv2/core.hpp>

// mask: 255 where there are objects. Clears a line wherever one of them is clearly narrower than on both sides; all
// others stay as they are.
void separate_objects(cv::Mat& mask);
