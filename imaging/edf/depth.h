// EdfMethod::DepthMap: a map that tells for each pixel which image of the stack is sharp there, and the image that
// follows it.
#pragma once
#include <functional>

#include "imaging/edf/edf.h"
#include "imaging/edf/fusion.h"
#include "imaging/edf/spectrum.h"

class EdfDepth {
 public:
  // Depthmap, Islands, Lowpass, Highpass and Contrast, within their limits. check is called often and may throw.
  EdfDepth(const EdfGeometry& geometry, int images, const EdfOptions& options, std::function<void()> check);

  // Levels for which the selection must tell the image of the strongest detail.
  static int pair_levels(const EdfGeometry& geometry, const EdfOptions& options);
  // The steps of `edf_compose_stack`, in this order. The first changes what the selection holds: it is of no more use.
  void find(const EdfSelection& selection);
  void smooth();                                                         // `edf_smooth_depth`
  void take(int number, const EdfFrame& frame, const EdfFrame* before);  // `edf_compose_by_depth`: each image, in order
  PackedDib result();  // `edf_sharpen_composite`, `edf_stretch_contrast`

  // A place between two images: 256 times the first one's number, and the share of the next one in 255ths.
  int32_t* depths(int y) const;
  static constexpr int32_t kUnknown = -1;

 private:
  void propagate(const EdfSelection& selection) const;  // `edf_propagate_selection`
  void vote(const EdfSelection& selection);             // `edf_vote_depth`
  void remove_islands(int spread, int least);           // `edf_remove_islands`, one pass
  void fill();                                          // `edf_fill_depth`

  const EdfGeometry& geometry_;
  const int images_;
  const EdfOptions options_;
  const std::function<void()> check_;
  EdfBuffer<int32_t> depth_;
  std::unique_ptr<EdfFilter> filter_;
  EdfBuffer<float> colours_[3];
};
