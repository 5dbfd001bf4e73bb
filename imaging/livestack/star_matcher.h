// Finds the homography that brings a star field onto a reference, wherever the field has moved and turned to.
#pragma once
#include <atomic>
#include <opencv2/core.hpp>
#include <optional>
#include <vector>

#include "imaging/livestack/settings.h"
#include "imaging/tools/registration.h"
#include "platform/change.h"

namespace livestack {

constexpr size_t kLeastStars = 4;

// Returns the homography that brings the stars of a frame onto those of the reference. Both lists begin with the
// brightest star, and `size` is that of both pictures. Returns nothing if the pictures don't show the same field.
std::optional<cv::Matx33d> match_stars(const std::vector<cv::Point2f>& frame, const std::vector<cv::Point2f>& reference,
                                       cv::Size size);

// Returns the places of the stars in a picture, the brightest star first. The picture is CV_8UC3 or CV_16UC3, even if a
// monochrome camera has taken it.
std::vector<cv::Point2f> stars_of(const cv::Mat& picture, StarOptions options = {});

// Lays pictures over a reference by their stars, as RegistrationMatcher does by features. Any thread may call it. align
// returns Unchanged if the stars can't decide: if the reference shows hardly any, or if it shows only a few and they
// don't match those of the image. One of these few may be a comet, for example, which moves against the stars.
class StarField {
 public:
  explicit StarField(const PackedDib& reference);  // reference has 24 bits
  // Whether the reference's stars are spread over a clearly larger area than these places.
  bool wider_than(const std::vector<cv::Point2f>& places) const;
  // If `shared` isn't null, the homography that fits the stars must also bring the image's features onto those of the
  // reference. Otherwise align fails.
  Result align(PackedDib& image, std::vector<uint8_t>& coverage, const std::atomic<bool>* cancel,
               const RegistrationMatcher::Pairs* shared = nullptr) const;

 private:
  const cv::Size size_;
  std::vector<cv::Point2f> stars_;
};

}  // namespace livestack
