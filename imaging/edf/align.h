// Aligns the images of a focus stack. The aligner compares each image with an earlier one, and works out from this
// where every image lies relative to any chosen reference.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "imaging/edf/frame.h"

class EdfAligner {
 public:
  // max_angle is in hundredths of a degree, and 0 allows no rotation. check is called often and may throw.
  EdfAligner(const EdfGeometry& geometry, int max_angle, std::function<void()> check);
  ~EdfAligner();
  // Learns from the next image of the stack how the images store light. Call this for all images before the first one
  // is added. Otherwise blur can pass for a change of scale.
  void survey(const PackedDib& image);
  void add(const EdfFrame& frame);  // adds the next image of the stack
  // Returns for each image how it lies against the reference. `reference` is the number of one of the images.
  std::vector<EdfPlace> places(size_t reference) const;
  // Whether an image shows the same thing as the reference.
  bool shows_same(size_t image, size_t reference) const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};
