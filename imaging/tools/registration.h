// Lays images over a reference by the features that both show: for stacking video frames and focus series.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "platform/change.h"

namespace cv {
class Mat;
}

// An image of 24 bits where a homography brings it, and black where it has no data. coverage: a byte for each pixel in
// stored order, without padding; 255 where the image has data, else 0. Throws what OpenCV throws, and std::bad_alloc.
PackedDib moved_by(const PackedDib& image, const cv::Mat& homography, std::vector<uint8_t>& coverage);

// The reference is described once, and then every image of a series is laid over it. One object may align several
// images at the same time, on different threads; each takes about 150 bytes a pixel meanwhile.
class RegistrationMatcher {
 public:
  // reference: 24 bits. A set flag ends it within a second; then, or when the reference shows no features, nothing can
  // be aligned. No memory: std::bad_alloc. bent: by how many pixels the air may bend what the images show.
  explicit RegistrationMatcher(const PackedDib& reference, const std::atomic<bool>* cancel = nullptr, double bent = 0);
  ~RegistrationMatcher();
  RegistrationMatcher(const RegistrationMatcher&) = delete;
  RegistrationMatcher& operator=(const RegistrationMatcher&) = delete;

  // When done, the image lies in the reference's frame, black where it has no data. Unchanged: what the two seem to
  // share would lay it farther from the reference than it is. Failed: it can't be aligned, or has another size or
  // depth. coverage, if wanted: as of moved_by.
  Result align(PackedDib& image, std::vector<uint8_t>* coverage = nullptr,
               const std::atomic<bool>* cancel = nullptr) const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

struct AlignedImage {
  PackedDib image;
  std::vector<uint8_t> coverage;  // as of moved_by; empty: data everywhere
  Result result = Result::Done;
};

// Aligns a series, a few images at a time as far as there is memory. next: null at the end. take: gets each of them, in
// their order; those that failed, too. Throws std::bad_alloc.
void align_side_by_side(const std::function<Result(PackedDib&, std::vector<uint8_t>& coverage)>& align,
                        const std::function<PackedDib()>& next, const std::function<void(const AlignedImage&)>& take);
