#include "camlib/core/binning.h"

#include <algorithm>

#include "platform/row_function.h"

namespace {

constexpr int kBlock = 256;  // samples of the new row at a time

// Samples of one colour are two rows and two columns apart: two neighbouring rows of the result come from the same
// 2 x factor source rows, and so do columns.
template <class S, int factor, bool average>
[[gnu::always_inline]] inline void reduce_row(const S* from, size_t width, S* to, int out_width, uint32_t white) {
  uint32_t sums[kBlock * factor];
  for (; out_width > 0; out_width -= kBlock, from += kBlock * factor, to += kBlock) {
    const int count = std::min(out_width, kBlock);
    for (int x = 0; x < count * factor; x++) {
      uint32_t sum = 0;
      for (size_t k = 0; k < factor; k++) sum += from[2 * k * width + static_cast<size_t>(x)];
      sums[x] = sum;
    }
    for (int x = 0; x < count; x += 2) {
      uint32_t even = 0, odd = 0;
      for (int k = 0; k < factor; k++) {
        even += sums[x * factor + 2 * k];
        odd += sums[x * factor + 2 * k + 1];
      }
      if (average) {
        even /= factor * factor;
        odd /= factor * factor;
      }
      to[x] = static_cast<S>(std::min(even, white));
      to[x + 1] = static_cast<S>(std::min(odd, white));
    }
  }
}

// What is written never reaches what is still to be read.
template <class S, int factor, bool average>
[[gnu::always_inline]] inline void reduce_frame(S* samples, int width, int height, uint32_t white) {
  const int out_width = binned(width, factor), out_height = binned(height, factor);
  for (int y = 0; y < out_height; y++)
    reduce_row<S, factor, average>(
        samples + static_cast<size_t>(y / 2 * 2 * factor + y % 2) * static_cast<size_t>(width),
        static_cast<size_t>(width), samples + static_cast<size_t>(y) * out_width, out_width, white);
}

template <class S, int factor>
[[gnu::always_inline]] inline void reduce_by(S* samples, int width, int height, bool average, uint32_t white) {
  if (average)
    reduce_frame<S, factor, true>(samples, width, height, white);
  else
    reduce_frame<S, factor, false>(samples, width, height, white);
}
template <class S>
[[gnu::always_inline]] inline void reduce(S* samples, int width, int height, int factor, bool average, uint32_t white) {
  if (factor == 2) reduce_by<S, 2>(samples, width, height, average, white);
  if (factor == 3) reduce_by<S, 3>(samples, width, height, average, white);
  if (factor == 4) reduce_by<S, 4>(samples, width, height, average, white);
}
ROW_FUNCTION void reduce8(uint8_t* samples, int width, int height, int factor, bool average) {
  reduce(samples, width, height, factor, average, 255);
}
ROW_FUNCTION void reduce16(uint16_t* samples, int width, int height, int factor, bool average, uint32_t white) {
  reduce(samples, width, height, factor, average, white);
}

}  // namespace

void bin_frame(uint8_t* samples, int width, int height, int factor, bool average, int depth) {
  if (depth <= 8)
    reduce8(samples, width, height, factor, average);
  else
    reduce16(reinterpret_cast<uint16_t*>(samples), width, height, factor, average, (1u << depth) - 1);
}
