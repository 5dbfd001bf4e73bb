// Smoothing that stops at edges.
#pragma once
#include <opencv2/core.hpp>
#include <vector>

// Planes of floats 0..1, in place. Along each row and column, distance grows with the colour difference that lies
// between two pixels: sigma_s is how far smoothing reaches on flat ground, sigma_r the difference that ends it; both
// above 0. Gives what cv::edgePreservingFilter gives, on all processors.
void smooth_between_edges(std::vector<cv::Mat>& planes, bool normalized_convolution, float sigma_s, float sigma_r);
