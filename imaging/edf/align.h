// Aligns the images of a focus stack: each with its neighbour, and from that all with the last one.
#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "imaging/edf/frame.h"

class EdfAligner {
 public:
  // max_angle: hundredths of a degree; 0: no rotation. check is called often and may throw.
  EdfAligner(const EdfGeometry& geometry, int max_angle, std::function<void()> check);
  ~EdfAligner();
  void add(const EdfFrame& frame);  // the images in their order
  // One for each image; the last one is the reference.
  std::vector<EdfPlace> places() const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};
