// Lays the frames of a film over its first frame, whatever the film shows.
#pragma once
#include "imaging/livestack/star_matcher.h"

namespace livestack {

// Aligns each frame by its features, by its stars, or by a plain shift, depending on what it shows. Any thread may call
// align.
class FilmAligner {
 public:
  // The frames have 24 bits, and second may be null. Setting `cancel` ends the constructor and align within a second.
  // Throws std::bad_alloc.
  FilmAligner(const PackedDib& first, const PackedDib& second, const std::atomic<bool>* cancel = nullptr);
  // Moves a frame to where it fits the first one, and fills coverage as moved_by() does. Returns Failed or Unchanged if
  // it isn't clear where the frame belongs.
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
