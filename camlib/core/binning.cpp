#include "camlib/core/binning.h"

#include <algorithm>
#include <vector>

#include "platform/row_function.h"

namespace {

// Samples of one colour are two rows and two columns apart: two neighbouring rows of the result come from the same
// 2 x factor source rows, and so do columns.
template <class S, int factor>
[[gnu::always_inline]] inline void add_rows(const S* from, size_t width, uint32_t* sums) {
  for (size_t x = 0; x < width; x++) {
    uint32_t sum = 0;
    for (size_t k = 0; k < factor; k++) sum += from[2 * k * width + x];
    sums[x] = sum;
  }
}
template <class S, int factor, bool average>
[[gnu::always_inline]] inline void add_columns(const uint32_t* sums, S* to, int width, uint32_t white) {
  for (int x = 0; x < width; x += 2, sums += 2 * factor) {
    uint32_t even = 0, odd = 0;
    for (int k = 0; k < factor; k++) {
      even += sums[2 * k];
      odd += sums[2 * k + 1];
    }
    if (average) {
      even /= factor * factor;
      odd /= factor * factor;
    }
    to[x] = static_cast<S>(std::min(even, white));
    to[x + 1] = static_cast<S>(std::min(odd, white));
  }
}

template <class S, int factor>
[[gnu::always_inline]] inline void reduce_frame(S* samples, int width, int height, bool average, uint32_t white,
                                                uint32_t* sums) {
  const int out_width = binned(width, factor), out_height = binned(height, factor);
  S* to = samples;  // never ahead of the rows that are still to be read
  for (int y = 0; y < out_height; y++, to += out_width) {
    add_rows<S, factor>(samples + (y / 2 * 2 * factor + y % 2) * static_cast<size_t>(width), width, sums);
    if (average)
      add_columns<S, factor, true>(sums, to, out_width, white);
    else
      add_columns<S, factor, false>(sums, to, out_width, white);
  }
}

template <class S>
[[gnu::always_inline]] inline void reduce_by(S* samples, int width, int height, int factor, bool average,
                                             uint32_t white, uint32_t* sums) {
  if (factor == 2) reduce_frame<S, 2>(samples, width, height, average, white, sums);
  if (factor == 3) reduce_frame<S, 3>(samples, width, height, average, white, sums);
  if (factor == 4) reduce_frame<S, 4>(samples, width, height, average, white, sums);
}
ROW_FUNCTION void reduce8(uint8_t* s, int width, int height, int factor, bool average, uint32_t* sums) {
  reduce_by(s, width, height, factor, average, 255, sums);
}
ROW_FUNCTION void reduce16(uint16_t* s, int width, int height, int factor, bool average, uint32_t white,
                           uint32_t* sums) {
  reduce_by(s, width, height, factor, average, white, sums);
}

}  // namespace

void bin_frame(uint8_t* samples, int width, int height, int factor, bool average, int depth) {
  thread_local std::vector<uint32_t> sums;  // of one row
  sums.resize(static_cast<size_t>(width));
  if (depth <= 8)
    reduce8(samples, width, height, factor, average, sums.data());
  else
    reduce16(reinterpret_cast<uint16_t*>(samples), width, height, factor, average, (1u << depth) - 1, sums.data());
}
