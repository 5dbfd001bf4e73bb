// EdfMethod::DepthMap: finds for each pixel which image of the stack is sharp there, and takes the result from these
// images.
#pragma once
#include <functional>

#include "imaging/edf/edf.h"
#include "imaging/edf/fusion.h"
#include "imaging/edf/spectrum.h"

class EdfDepth {
 public:
  // Uses the options depthmap, islands, lowpass, highpass and contrast, which must lie within their ranges. check is
  // called often and may throw.
  EdfDepth(const EdfGeometry& geometry, int images, const EdfOptions& options, std::function<void()> check);

  // Returns the number that the EdfSelection for find() must get as `pair_levels` when it is made.
  static int pair_levels(const EdfGeometry& geometry, const EdfOptions& options);
  // Call find(), smooth(), take() and result() in this order. find() overwrites the buffers of the selection in spite
  // of the const, so the selection can't be used afterwards.
  void find(const EdfSelection& selection);
  void smooth();
  // Must be called for each image, in their order. `before` is the frame of the image before this one, or null for the
  // first image.
  void take(int number, const EdfFrame& frame, const EdfFrame* before);
  PackedDib result();  // returns the sharpened result, with its contrast stretched

  // Returns row y of the depth map. The depth 256 * n + s lies between image n and image n + 1. The result mixes the
  // two there, and image n + 1 has the share s / 255.
  int32_t* depths(int y) const;
  static constexpr int32_t kUnknown = -1;

 private:
  void propagate(const EdfSelection& selection) const;
  void vote(const EdfSelection& selection);
  void remove_islands(int spread, int least);
  void fill();

  const EdfGeometry& geometry_;
  const int images_;
  const EdfOptions options_;
  const std::function<void()> check_;
  EdfBuffer<int32_t> depth_;
  std::unique_ptr<EdfFilter> filter_;
  EdfBuffer<float> colours_[3];
};
