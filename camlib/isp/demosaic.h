// Demosaicing row by row: makes blue, green and red of raw samples.
#pragma once
#include <array>

#include "camlib/isp/isp.h"
#include "camlib/isp/rows.h"
#include "platform/memory.h"

// A raw frame in which each sample has only one colour, and the tables that change its samples before demosaicing.
template <class S>
struct Mosaic {
  const S* samples = nullptr;
  int width = 0, height = 0, phase = 0, max = 255;
  std::array<const S*, 3> tables{};  // has a table for blue, green and red, or null if the samples stay as they are
  const RowOps<S>* ops = nullptr;
  const MethodOps<S>* methods = nullptr;

  size_t color(int x, int y) const {
    return bayer_colour_table[static_cast<size_t>(phase * 4 + (x & 1) * 2 + (y & 1))];
  }
  // Returns 0 if the even columns of row y are green, and 1 if the odd ones are.
  int green(int y) const { return color(0, y) == 1 ? 0 : 1; }
  size_t own(int y) const { return color(1 - green(y), y); }  // returns the colour of the columns without green
  // Whether rows can be read in place. Whoever reads beyond the end of a row then gets samples of the neighbouring
  // rows.
  bool direct() const { return sizeof(S) == 1 && width >= kRowPad && !tables[0] && !tables[1] && !tables[2]; }
};

// Memory for rows with kRowPad more samples on either side, which loops may read and write.
class RowStore {
 public:
  bool start(size_t bytes);
  static size_t row_bytes(int width, size_t sample) {
    return (static_cast<size_t>(width) + 2 * kRowPad + 31) / 32 * 32 * sample;
  }
  template <class T>
  T* take(int width) {
    T* row = reinterpret_cast<T*>(block_.get() + used_) + kRowPad;
    used_ += row_bytes(width, sizeof(T));
    return row;
  }

 private:
  platform::BigBlock block_;
  size_t size_ = 0, laid_out_ = 0, used_ = 0;
};

// Demosaics a frame row by row. Each thread needs an object of its own. Rows should be taken in ascending order, since
// the object keeps what the next row needs again.
template <class S>
class MosaicRows {
 public:
  // With IspMethod::Ahd these rows are demosaiced bilinearly, since AHD needs the whole frame (see ahd.h). Returns
  // false if there is no memory.
  bool start(const Mosaic<S>&, IspMethod);
  // Computes the blue, green and red values of row y.
  void colors(int y, const std::array<S*, 3>& out);
  const S* raw(int y);  // returns row y after Mosaic::tables were applied to it, or null outside the frame
  // border_row makes a row at the upper or lower border of the frame, and border_ends the outermost two pixels at
  // either end of another row. The missing colours are means of the neighbours.
  void border_row(int y, const std::array<S*, 3>& out);
  void border_ends(int y, const std::array<S*, 3>& out);

 private:
  void border_pixel(const std::array<const S*, 3>& rows, int x, int y, const std::array<S*, 3>& out) const;
  template <class T>
  void vng(int y, std::array<VngRow<T>, 3>& rows, const VngOps<S, T>& ops, const std::array<S*, 3>& out);
  void ppg(int y, const std::array<S*, 3>& out);
  const S* ppg_greens(int y);

  static constexpr int kRing = 8;
  Mosaic<S> m_;
  IspMethod method_ = IspMethod::Bilinear;
  RowStore store_;
  std::array<S*, kRing> ring_{};
  std::array<int, kRing> ring_row_{};
  std::array<int, 3> prepared_{};  // numbers of the rows that are in vng_, deep_vng_ or greens_
  std::array<VngRow<int16_t>, 3> vng_{};
  std::array<VngRow<int32_t>, 3> deep_vng_{};
  std::array<S*, 3> greens_{}, unused_{};
};
