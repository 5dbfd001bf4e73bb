#include "imaging/livestack/film_aligner.h"

#include <opencv2/imgproc.hpp>
#include <utility>

#include "imaging/bitmap/bridge.h"
#include "imaging/livestack/grey.h"
#include "imaging/livestack/shift_finder.h"
#include "imaging/tools/opencv_run.h"

namespace livestack {
namespace {

// Whether a picture shows something larger than stars, such as a planet.
bool shows_object(const PackedDib& picture) {
  constexpr double kCell = 8;     // the width of a cell in pixels
  constexpr double kLevels = 20;  // by how many levels an object must be brighter than the darkest place
  double low = 0, high = 0;
  (void)run_opencv([&] {
    cv::Mat cells;
    cv::resize(grey_of(ipex_mat_over(picture.view())), cells, {}, 1 / kCell, 1 / kCell, cv::INTER_AREA);
    cv::erode(cells, cells, {});  // removes stars, which fill no area of 3 x 3 cells
    cv::minMaxLoc(cells, &low, &high);
  });
  return high - low > kLevels;
}

}  // namespace

constexpr double kDistortion = 3;  // by how many pixels the air may distort the picture of a planet

FilmAligner::FilmAligner(const PackedDib& first, const PackedDib& second, const std::atomic<bool>* cancel)
    : first_(first),
      cancel_(cancel),
      features_(first, cancel, kDistortion),
      stars_(first),
      object_(shows_object(first)) {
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
  if (matched == Result::Done) return matched;
  // A frame of a starry sky is left out if it can't be aligned by its stars: a cloud may have hidden all but the
  // brightest one, and a plain shift would go wrong.
  if (matched != Result::Unchanged && (only_stars_ || !object_)) return matched;
  // The last attempt is a plain shift. It follows a comet among a few stars, and it aligns a planet or the sun by the
  // outline of the disc if the disc has too few spots. Noise on the disc may have been taken for stars that then didn't
  // match, so `matched` may be Failed here.
  return align_by_shift(frame, coverage, first_, cancel_);
}

}  // namespace livestack
