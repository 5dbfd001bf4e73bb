#include "imaging/livestack/stacker.h"

#include <algorithm>

#include "imaging/livestack/dewarp.h"
#include "imaging/livestack/grey.h"
#include "imaging/livestack/star_matcher.h"
#include "platform/memory.h"

namespace livestack {

using enum LiveStackStatus;

namespace {

double GradientEnergy(const cv::Mat& grey) {
  return grey.cols < 3 ? 0 : cv::norm(grey.colRange(2, grey.cols), grey.colRange(0, grey.cols - 2), cv::NORM_L2SQR);
}

// Returns the share of its edges that a picture keeps when it is blurred. The larger this share, the less sharp is the
// picture.
float SharpnessRatio(const cv::Mat& image) {
  const cv::Mat grey = grey_of(image);
  cv::Mat blurred;
  cv::GaussianBlur(grey, blurred, {}, 2);
  return static_cast<float>(GradientEnergy(blurred) / std::max(1.0, GradientEnergy(grey)));
}

bool over_bright(const cv::Mat& image) {
  const cv::Mat grey = grey_of(image);
  double low, high;
  cv::minMaxLoc(grey, &low, &high);
  return cv::mean(grey)[0] > (low + high) / 2;
}

}  // namespace

Stacker::Stacker(const Settings& settings, cv::Mat reference, const Light& light) : settings_(settings) {
  begin_with(reference, light);
}

LiveStackStatus Stacker::stack(cv::Mat frame, bool align, int number, const Light& light) {
  const bool planet = settings_.type == Type::Planet;
  const auto status = planet ? StackPlanet(frame, light, align) : StackDeepSky(frame, light, align);
  if (status == Stacked) Accumulate(frame, light, number);
  return status;
}

void Stacker::begin_with(const cv::Mat& frame, const Light& light) {
  if (!result().empty()) return;
  reference_ = frame;
  reference_known_ = false;
  stars_.clear();
  light_ = light;
}

LiveStackStatus Stacker::StackPlanet(cv::Mat& frame, const Light& light, bool align) {
  if (settings_.quality_gate) {
    if (!quality_threshold_) quality_threshold_ = SharpnessRatio(reference_);
    if (SharpnessRatio(frame) > *quality_threshold_) return ValidationFailed;
  }
  if (align) {
    if (!reference_known_) finder_.set_reference(reference_);
    reference_known_ = true;
    const auto by = finder_.FindShift(frame);
    if (!by) {
      if (finder_.shows_more()) begin_with(frame, light);
      return ValidationFailed;
    }
    if (*by != cv::Point()) shift(frame, *by, reference_);
  }
  if (settings_.dewarp) frame = Dewarp(reference_, frame);
  return Stacked;
}

LiveStackStatus Stacker::StackDeepSky(cv::Mat& frame, const Light& light, bool align) {
  if (!align) return Stacked;
  if (stars_.empty()) stars_ = stars_of(reference_, settings_.stars);
  const std::vector<cv::Point2f> stars = stars_of(frame, settings_.stars);
  const bool enough = std::min(stars.size(), stars_.size()) >= kLeastStars;
  const auto homography = enough ? match_stars(stars, stars_, frame.size()) : std::nullopt;
  if (!homography) {
    if (stars.size() >= stars_.size()) begin_with(frame, light);
    return enough ? TooFewMatches : TooFewStars;
  }
  // The aligned frame may leave a part of the picture uncovered. This part is filled with the mean so far, so that the
  // mean stays the same there, or with black, which adds nothing to a sum.
  const bool mean = settings_.mode == Mode::Average;
  cv::Mat registered = mean ? reference_.clone() : cv::Mat();
  cv::warpPerspective(frame, registered, *homography, frame.size(), cv::INTER_LINEAR,
                      mean ? cv::BORDER_TRANSPARENT : cv::BORDER_CONSTANT);
  frame = registered;
  return Stacked;
}

void Stacker::Accumulate(const cv::Mat& frame, const Light& light, int number) {
  if (settings_.mode == Mode::Average) {
    if (result().empty()) sum_.seed(reference_);
    sum_.mean_with(frame);
    reference_ = result();
    reference_known_ = false;
    if (light.exposure != light_.exposure) light_.exposure = {};
    if (light.gain != light_.gain) light_.gain = 0;
    return;
  }
  size_t length = static_cast<size_t>(std::clamp(number, 1, kLargestNumber)) + 1;
  const uint64_t size = frame.total() * frame.elemSize(), held = sum_.window_length() * size;
  // The frames may take half of the memory, since other parts of the program need the rest.
  const bool full = held + size > (held + platform::memory_available()) / 2;
  if (over_bright_ || full) length = std::clamp<size_t>(sum_.window_length(), 1, length);
  sum_.SumWindow(frame, length);
  window_.push_back(light);
  while (window_.size() > sum_.window_length()) window_.pop_front();
  light_ = {.began = window_.front().began, .gain = light.gain};
  for (const Light& one : window_) {
    light_.exposure += one.exposure;
    if (one.gain != light.gain) light_.gain = 0;
  }
  if (settings_.brightness_limit) over_bright_ = over_bright(result());
}

}  // namespace livestack
