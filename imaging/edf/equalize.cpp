#include "imaging/edf/equalize.h"

#include <algorithm>
#include <new>

#include "platform/parallel.h"

EdfSums edf_colour_sums(const EdfGeometry& geometry, const PackedDib& image) {
  const DibView in = image.view();
  const auto [width, height] = geometry.plane;
  EdfSums sums{};
  for (int y = 0; y < height; y += height / 100 + 1) {
    const uint8_t* row = in.row(edf_reflect(y - geometry.margin, in.height));
    for (int x = 0; x < width; x += width / 100 + 1)
      for (size_t c = 0; c < 3; ++c)
        sums[c] += row[3 * static_cast<size_t>(edf_reflect(x - geometry.margin, in.width)) + c];
  }
  for (int64_t& sum : sums) sum = std::max<int64_t>(sum, 1);
  return sums;
}

PackedDib edf_equalize_brightness(const PackedDib& image, const EdfSums& sums, const EdfSums& reference) {
  int64_t scaled[3][256];
  bool same = true;
  for (size_t c = 0; c < 3; ++c) {
    const int64_t gain = reference[c] * 64 / sums[c];
    same = same && gain == 64;
    for (int v = 0; v < 256; ++v) scaled[c][v] = v * gain / 64;
  }
  if (same) return image;
  PackedDib result = PackedDib::create(image.width(), image.height(), 24);
  if (!result) throw std::bad_alloc();
  const DibView in = image.view();
  const DibEdit out = result.edit();
  platform::for_rows(in.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      const uint8_t* from = in.row(y);
      uint8_t* to = out.row(y);
      for (int x = 0; x < in.width; ++x, from += 3, to += 3) {
        const int64_t v[] = {scaled[0][from[0]], scaled[1][from[1]], scaled[2][from[2]]};
        const int64_t brightest = std::max({v[0], v[1], v[2]});
        for (int c = 0; c < 3; ++c) to[c] = static_cast<uint8_t>(brightest < 255 ? v[c] : v[c] * 255 / brightest);
      }
    }
  });
  return result;
}
