// The homography that brings a star field onto a reference, wherever it has moved and turned to.
#pragma once
#include <opencv2/core.hpp>
#include <optional>
#include <vector>

namespace livestack {

constexpr size_t kLeastStars = 4;

// The stars of two pictures of this size, the brightest first. Nothing: they don't show the same field.
std::optional<cv::Matx33d> match_stars(const std::vector<cv::Point2f>& frame, const std::vector<cv::Point2f>& reference,
                                       cv::Size size);

}  // namespace livestack
