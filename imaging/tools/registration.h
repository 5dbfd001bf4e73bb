// Lays images over a reference by the features that both show: for stacking video frames and focus series.
#pragma once
#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/change.h"

// The reference is described once, and then every image of a series is laid over it. One object may align several
// images at the same time, on different threads; each takes about 150 bytes a pixel meanwhile.
class RegistrationMatcher {
 public:
  // reference: 24 bits. A set flag ends it within a second; then, or when the reference shows no features, nothing can
  // be aligned.
  explicit RegistrationMatcher(const PackedDib& reference, const std::atomic<bool>* cancel = nullptr);
  ~RegistrationMatcher();
  RegistrationMatcher(const RegistrationMatcher&) = delete;
  RegistrationMatcher& operator=(const RegistrationMatcher&) = delete;

  // When done, the image lies in the reference's frame, black where it has no data. Failed: it can't be aligned, or has
  // another size or depth.
  // coverage, if wanted: a byte for each pixel in stored order, without padding; 255 where the image has data, else 0.
  Result align(PackedDib& image, std::vector<uint8_t>* coverage = nullptr,
               const std::atomic<bool>* cancel = nullptr) const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};
