// The lookup tables that a frame's samples go through on their way to the picture. Most frames need the same tables as
// the frame before, so new tables are made only when a value in TableInputs has changed.
#pragma once
#include "camlib/isp/context.h"

// All values on which the tables depend.
struct TableInputs {
  std::array<uint16_t, 3> black{};
  std::array<int64_t, 3> gains{};  // equal gains stand for no white balance
  IspTable linear, curve;
  int contrast = 0, brightness = 0, gamma = 100;
  std::array<uint8_t, 4> low{}, high{255, 255, 255, 255};
  // only_grey tells that the camera is monochrome and that no step comes between the tables `raw` and `tone`. Then
  // these two tables are joined into one.
  bool grey = false, only_grey = false;
  // `between` tells whether a histogram is taken after the table `tone` and before the table `levels`. `after` tells
  // whether one is taken after `levels`.
  bool between = false, after = false;
  bool negative = false, to_bytes = false;  // to_bytes tells that samples of 16 bits become a picture with 8 bits
  bool operator==(const TableInputs&) const = default;
};

// The lookup tables for a frame whose samples have the type S, which is uint8_t or uint16_t.
template <class S>
class FrameTables {
 public:
  explicit FrameTables(const IspPipeline& p) : p_(p) {}
  // Makes the tables for the values in `wanted`, unless the present tables were made for the same values. Afterwards
  // `wanted` may hold the former values.
  void make(TableInputs& wanted);

  // The members below stand in the order in which they are applied. Each has a table for blue, one for green and one
  // for red; grey pictures use only the first of the three. An empty table changes nothing.
  template <class T>
  using Tables = std::array<std::vector<T>, 3>;
  Tables<S> raw;  // for black levels, white balance and the linear table
  Tables<S> tone;
  Tables<S> levels;  // for `low`, `high` and `curve` of TableInputs
  Tables<S> last;    // for the negative
  // With to_bytes, these tables take the place of `last`. If they are empty, samples are only shifted to 8 bits.
  Tables<uint8_t> bytes;

  TableInputs in;  // the values for which the tables were made

 private:
  const IspPipeline& p_;
  bool made_ = false;
};
