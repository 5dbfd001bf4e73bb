#include "camlib/core/binning.h"

#include <algorithm>

#include "platform/row_function.h"

namespace {

constexpr int kBlock = 256;  // number of samples of the new row that are made at a time

// Makes a row of the result. `apart` is the distance between samples of one colour: 2 in a mosaic, otherwise 1. In a
// mosaic, two neighbouring rows of the result are made from the same 2 * factor source rows: one from the even rows
// among these, the other from the odd ones. The same holds for columns.
template <class S, int factor, int apart, bool average>
[[gnu::always_inline]] inline void reduce_row(const S* from, size_t width, S* to, int out_width, uint32_t white) {
  uint32_t sums[kBlock * factor];
  for (; out_width > 0; out_width -= kBlock, from += kBlock * factor, to += kBlock) {
    const int count = std::min(out_width, kBlock);
    for (int x = 0; x < count * factor; x++) {
      uint32_t sum = 0;
      for (size_t k = 0; k < factor; k++) sum += from[apart * k * width + static_cast<size_t>(x)];
      sums[x] = sum;
    }
    for (int x = 0; x < count; x += apart) {
      for (int c = 0; c < apart; c++) {
        uint32_t sum = 0;
        for (int k = 0; k < factor; k++) sum += sums[x * factor + apart * k + c];
        if (average) sum /= factor * factor;
        to[x + c] = static_cast<S>(std::min(sum, white));
      }
    }
  }
}

// Bins a frame in place, which works since each row is written where all samples have been read already.
template <class S, int factor, int apart, bool average>
[[gnu::always_inline]] inline void reduce_frame(S* samples, int width, int height, uint32_t white) {
  const int out_width = binned(width, factor), out_height = binned(height, factor);
  for (int y = 0; y < out_height; y++)
    reduce_row<S, factor, apart, average>(
        samples + static_cast<size_t>(y / apart * apart * factor + y % apart) * static_cast<size_t>(width),
        static_cast<size_t>(width), samples + static_cast<size_t>(y) * out_width, out_width, white);
}

template <class S, int factor, int apart>
[[gnu::always_inline]] inline void reduce_by(S* samples, int width, int height, bool average, uint32_t white) {
  if (average)
    reduce_frame<S, factor, apart, true>(samples, width, height, white);
  else
    reduce_frame<S, factor, apart, false>(samples, width, height, white);
}
template <class S, int apart>
[[gnu::always_inline]] inline void reduce(S* samples, int width, int height, int factor, bool average, uint32_t white) {
  if (factor == 2) reduce_by<S, 2, apart>(samples, width, height, average, white);
  if (factor == 3) reduce_by<S, 3, apart>(samples, width, height, average, white);
  if (factor == 4) reduce_by<S, 4, apart>(samples, width, height, average, white);
}
ROW_FUNCTION void reduce8(uint8_t* samples, int width, int height, int factor, bool mosaic, bool average) {
  if (mosaic)
    reduce<uint8_t, 2>(samples, width, height, factor, average, 255);
  else
    reduce<uint8_t, 1>(samples, width, height, factor, average, 255);
}
ROW_FUNCTION void reduce16(uint16_t* samples, int width, int height, int factor, bool mosaic, bool average,
                           uint32_t white) {
  if (mosaic)
    reduce<uint16_t, 2>(samples, width, height, factor, average, white);
  else
    reduce<uint16_t, 1>(samples, width, height, factor, average, white);
}

}  // namespace

void bin_frame(uint8_t* samples, int width, int height, int factor, bool mosaic, bool average, int depth) {
  if (depth <= 8)
    reduce8(samples, width, height, factor, mosaic, average);
  else
    reduce16(reinterpret_cast<uint16_t*>(samples), width, height, factor, mosaic, average, (1u << depth) - 1);
}
