// The pyramids that fusion works on. Each colour has a Gaussian pyramid; the differences between its levels are the
// details. The grey values have a pyramid, too; the squares of its differences measure the focus.
#pragma once
#include <optional>
#include <vector>

#include "imaging/edf/buffer.h"
#include "imaging/edf/frame.h"

// The pyramid of one frame. It holds the levels from 1 on, since level 0 is the frame itself. The levels have no
// border: a caller that needs a value beyond an edge takes the nearest one inside.
class EdfPyramid {
 public:
  explicit EdfPyramid(const EdfGeometry& geometry);
  void build(const EdfFrame& frame);  // replaces the levels that were there

  const EdfFrame& frame() const { return *frame_; }
  // Returns a row of a channel. Colours are multiplied by 16, grey isn't.
  const uint16_t* row(int channel, int level, int y) const { return words_.data() + place(channel, level, y); }

 private:
  size_t place(int channel, int level, int y) const;
  template <class T, class Rows>
  void reduce(int level, int scale, Rows& rows, int first, int last) const;

  const EdfGeometry& geometry_;
  std::optional<EdfFrame> frame_;
  std::vector<size_t> offsets_;  // where each level begins in words_
  EdfBuffer<uint16_t> words_;
};

// A row of a fine level lies between two rows of the next coarser level. `near` is the nearer one, `far` the other one.
struct EdfRowPair {
  int near, far;
};
inline EdfRowPair edf_coarse_rows(int fine_height, int y) {
  const int half = fine_height / 2, near = y / 2 < half ? y / 2 : half - 1, far = y % 2 ? near + 1 : near - 1;
  return {near, far < 0 ? 0 : far < half ? far : half - 1};
}

// Writes the row of the finer level that lies between `near` and `far`, two rows of the coarser level. For this it
// doubles the coarser level in both directions, and smooths it with the binomial 1 2 1. scratch has room for fine_width
// / 2 + 2 elements.
template <class T>  // T is uint16_t or int32_t
void edf_expand_row(const T* near, const T* far, int fine_width, T* scratch, T* out);
