// Lays the frames of a film over its first frame, whatever the film shows.
#pragma once
#include "imaging/livestack/star_matcher.h"

namespace livestack {

// Aligns each frame by its features, by its stars, or by a plain shift, depending on what it shows. Any thread may call
// align.
class FilmAligner {
 public:
  // All frames have 24 bits. align() fits the other frames to `first`. `second` is another frame, on which the
  // constructor tries whether features can align this film; it may be null. Once `cancel` is set, the constructor and
  // align() return within 1000 ms. Throws std::bad_alloc.
  FilmAligner(const PackedDib& first, const PackedDib& second, const std::atomic<bool>* cancel = nullptr);
  // Aligns a frame with the first one, and fills coverage as moved_by() does. Returns Failed if the frame can't be
  // aligned.
  Result align(PackedDib& frame, std::vector<uint8_t>& coverage) const;

 private:
  Result by_features(PackedDib& frame, std::vector<uint8_t>& coverage) const;

  const PackedDib first_;
  const std::atomic<bool>* const cancel_;
  const RegistrationMatcher features_;
  const StarField stars_;
  const bool object_;        // whether the first frame shows something larger than stars
  bool only_stars_ = false;  // whether features aren't tried
};

}  // namespace livestack
