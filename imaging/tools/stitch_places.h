// Finds out by correlation where the images of a flat specimen lie. A few objects that look alike are enough for that,
// while a search by features can't tell them from one another.
#pragma once
#include <functional>
#include <opencv2/core.hpp>
#include <optional>
#include <span>
#include <utility>
#include <vector>

// Two images that overlap, and where points of the specimen lie in the first and in the second image, in pixels.
struct PlacedPair {
  int a, b;  // numbers of the two images; a is less than b
  std::vector<std::pair<cv::Point2f, cv::Point2f>> points;
};

// What find_places compares of an image: its grey levels without noise and uneven light.
struct Detail {
  cv::Mat whole;    // the image's grey levels without noise and uneven light, as detail_of returns them
  cv::Mat telling;  // what deviates from a repeating pattern like a wafer's; empty if there is no such pattern

  bool repeats() const { return !telling.empty(); }
};

// Returns the pairs of images that certainly overlap. Returns nothing if the specimen consists of equal parts that are
// about as large as an image, since nobody can tell then which images overlap. `details` has the detail of each image,
// made after the image was resized by the factor `scale`. `progress` is called with the part of the work that is done,
// from 0 to 1.
std::optional<std::vector<PlacedPair>> find_places(std::span<const Detail> details, double scale,
                                                   const std::function<void(double)>& progress);
