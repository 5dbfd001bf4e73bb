#include "imaging/livestack/film_aligner.h"

#include <utility>

#include "imaging/livestack/shift_finder.h"

namespace livestack {

constexpr double kDistortion = 3;  // by how many pixels the air may distort the picture of a planet

FilmAligner::FilmAligner(const PackedDib& first, const PackedDib& second, const std::atomic<bool>* cancel)
    : first_(first), cancel_(cancel), features_(first, cancel, kDistortion), stars_(first) {
  // The features of stars look too much alike to align a sky that has moved. So if the second frame can be aligned by
  // its stars but not by its features, the features of the other frames aren't tried.
  PackedDib trial = second;
  std::vector<uint8_t> unused;
  only_stars_ =
      second && by_features(trial, unused) != Result::Done && stars_.align(trial, unused, cancel) == Result::Done;
}

Result FilmAligner::by_features(PackedDib& frame, std::vector<uint8_t>& coverage) const {
  PackedDib moved = frame;
  RegistrationMatcher::Pairs shared;
  const Result matched = features_.align(moved, &coverage, cancel_, &shared);
  if (matched != Result::Done) return matched;
  // The features of a nebula lie too close together to tell exactly how far the frame has turned. If the stars are
  // spread wider, they align the frame instead.
  if (!stars_.wider_than(shared.reference) || stars_.align(frame, coverage, cancel_, &shared) != Result::Done)
    frame = std::move(moved);
  return Result::Done;
}

Result FilmAligner::align(PackedDib& frame, std::vector<uint8_t>& coverage) const {
  if (!only_stars_ && by_features(frame, coverage) == Result::Done) return Result::Done;
  const Result matched = stars_.align(frame, coverage, cancel_);
  // A frame of a starry sky is left out if it can't be aligned by its stars: a cloud may have hidden all but the
  // brightest one, and a plain shift would go wrong.
  if (matched != Result::Unchanged) return matched;
  // A plain shift is the last attempt: the disc of a planet or of the sun may have so few spots that only its outline
  // can be aligned. A comet among a few stars is followed in the same way.
  return align_by_shift(frame, coverage, first_, cancel_);
}

}  // namespace livestack
