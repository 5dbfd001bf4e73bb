// Finds the borders of a mask's objects. They are the same, point for point, as those of cv::findContours with
// CHAIN_APPROX_SIMPLE, but come in the opposite order, and one at a time: a noisy image has a million borders, and
// keeping them all would take longer than following them.
#pragma once
#include <functional>
#include <opencv2/core.hpp>
#include <vector>

using Contour = std::vector<cv::Point>;

// Calls `found` for each outline, which is valid only during that call. mask has 8 bits, and isn't 0 where there are
// objects. With with_holes the outlines of holes and of objects inside them are found, too (as with RETR_LIST);
// otherwise only the outermost ones (RETR_EXTERNAL).
void for_each_contour(const cv::Mat& mask, bool with_holes, const std::function<void(const Contour&)>& found);
