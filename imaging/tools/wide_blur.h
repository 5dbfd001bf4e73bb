// Gaussian blur for kernels of hundreds or thousands of pixels, on all processors.
#pragma once

namespace cv {
class Mat;
}

// A plane of floats or doubles, in place; borders are mirrored. As cv::GaussianBlur does with the same size and sigma
// (0: one from the other), up to rounding.
void wide_blur(cv::Mat& plane, int size, double sigma);
