// Equal parts of a specimen, such as the chips of a wafer or the print on a cloth. They fit on one another at many
// places, so only what differs between them tells where an image lies.
#pragma once
#include <opencv2/core.hpp>
#include <vector>

// Returns the shifts, in pixels, by which an image fits on itself, or nothing if the image doesn't consist of equal
// parts. Of two opposite shifts, the result has only one. `detail` is what detail_of returns for the image.
std::vector<cv::Point2f> find_repeats(const cv::Mat& detail);

// Whether some of these shifts have clearly different directions.
bool in_two_directions(const std::vector<cv::Point2f>& repeats);

// Returns the detail by which the equal parts of an image differ. `repeats` is what find_repeats returns for the image.
cv::Mat detail_without(const std::vector<cv::Point2f>& repeats, const cv::Mat& image);
