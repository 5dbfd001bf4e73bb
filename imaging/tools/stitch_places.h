// Finds out by correlation where the images of a flat specimen lie. A few objects that look alike are enough for that,
// while a search by features can't tell them from one another.
#pragma once
#include <functional>
#include <opencv2/core.hpp>
#include <span>
#include <utility>
#include <vector>

// Two images that overlap, and where points of the specimen lie in the first and in the second image, in pixels.
struct PlacedPair {
  int a, b;  // numbers of the two images; a is less than b
  std::vector<std::pair<cv::Point2f, cv::Point2f>> points;
};

// Returns the pairs that certainly overlap. details holds all images at this scale, as detail_of returns them. progress
// gets the part of the work that is done, from 0 to 1.
std::vector<PlacedPair> find_places(std::span<const cv::Mat> details, double scale,
                                    const std::function<void(double)>& progress);
