// The pyramids that fusion works on: of each colour a Gaussian one, whose difference from level to level is the
// detail, and one of the grey values, whose squared difference measures the focus.
#pragma once
#include <vector>

#include "app/process/edf/buffer.h"
#include "app/process/edf/frame.h"

constexpr int kEdfGrey = 3;  // channels: 0 blue, 1 green, 2 red

class EdfPyramid {
 public:
  explicit EdfPyramid(const EdfGeometry& geometry);
  void build(const EdfFrame& frame);  // replaces what was there

  // Level 0 holds the bytes, the levels from 1 on 16 times the colour, and the plain grey.
  const uint8_t* base_row(int channel, int y) const { return base_.data() + base_place(channel, y); }
  const uint16_t* row(int channel, int level, int y) const { return coarse_.data() + place(channel, level, y); }

 private:
  size_t base_place(int channel, int y) const;
  size_t place(int channel, int level, int y) const;
  void split(const EdfFrame& frame);
  void reduce(int level);

  const EdfGeometry& geometry_;
  std::vector<size_t> offsets_;  // of each level
  EdfBuffer<uint8_t> base_;
  EdfBuffer<uint16_t> coarse_;
};

// Two rows of a coarser level that a row of the finer one lies between, the nearer one first.
struct EdfRowPair {
  int near, far;
};
inline EdfRowPair edf_coarse_rows(int fine_height, int y) {
  const int half = fine_height / 2, near = y / 2 < half ? y / 2 : half - 1, far = y % 2 ? near + 1 : near - 1;
  return {near, far < 0 ? 0 : far < half ? far : half - 1};
}

// Doubles a coarser level in both directions and smooths it with the binomial 1 2 1: the row of the finer level between
// the two rows. scratch: fine_width / 2 + 2.
template <class T>  // uint16_t or int32_t
void edf_expand_row(const T* near, const T* far, int fine_width, T* scratch, T* out);
