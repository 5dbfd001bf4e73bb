#include "app/process/edf/pyramid.h"

#include <algorithm>

#include "platform/parallel.h"
#include "platform/row_function.h"

namespace {

ROW_FUNCTION void split_row(const uint8_t* bgr, int count, uint8_t* __restrict blue, uint8_t* __restrict green,
                            uint8_t* __restrict red) {
  for (int i = 0; i < count; ++i) {
    blue[i] = bgr[3 * i];
    green[i] = bgr[3 * i + 1];
    red[i] = bgr[3 * i + 2];
  }
}

ROW_FUNCTION void grey_row(const uint8_t* blue, const uint8_t* green, const uint8_t* red, int count,
                           uint8_t* __restrict grey) {
  for (int i = 0; i < count; ++i) {
    const auto sum = static_cast<uint16_t>(blue[i] + green[i] + red[i]);
    grey[i] = static_cast<uint8_t>(sum / 3);
  }
}

// Column sums of five rows move on by one row.
template <class T>
ROW_FUNCTION void move_row(const T* enter, const T* leave, int count, uint16_t* __restrict sums) {
  for (int i = 0; i < count; ++i) sums[i] = static_cast<uint16_t>(sums[i] + enter[i] - leave[i]);
}

// The mean of 5 x 5 words: (sum * scale + 12) / 25. Sums have two more elements on each side. The division is exact:
// what is rounded lies at least 0.02 from the next integer.
ROW_FUNCTION void mean_row(const uint16_t* sums, int count, int scale, uint16_t* __restrict means) {
  for (int i = 0; i < count; ++i) {
    const int sum = sums[i - 2] + sums[i - 1] + sums[i] + sums[i + 1] + sums[i + 2];
    means[i] = static_cast<uint16_t>((static_cast<float>(sum * scale) + 12.5f) * 0.04f);
  }
}

template <class T>
ROW_FUNCTION void halve_rows(const T* a, const T* b, int count, uint16_t* __restrict out) {
  for (int i = 0; i < count; ++i)
    out[i] = static_cast<uint16_t>(static_cast<uint16_t>(a[2 * i] + a[2 * i + 1] + b[2 * i] + b[2 * i + 1]) >> 2);
}

// Rows first..last-1 of the coarser level: 5 x 5 means (`edf_laplacian_level`), joined two by two.
template <class T, class Row, class Out>
void reduce_colour(const Row& row, EdfSize fine, int scale, int first, int last, const Out& out) {
  const int half = fine.width / 2;
  const auto width = static_cast<size_t>(fine.width);
  std::vector<uint16_t> padded(width + 4), low(width), high(width);
  uint16_t* sums = padded.data() + 2;
  const std::vector<T> nothing(width);
  const auto inside = [&](int y) { return row(std::clamp(y, 0, fine.height - 1)); };
  const auto mean = [&](std::vector<uint16_t>& to) {
    sums[-2] = sums[-1] = sums[0];
    sums[fine.width] = sums[fine.width + 1] = sums[fine.width - 1];
    mean_row(sums, fine.width, scale, to.data());
  };
  for (int y = 2 * first - 3; y < 2 * first + 2; ++y) move_row(inside(y), nothing.data(), fine.width, sums);
  for (int y = first; y < last; ++y) {
    move_row(inside(2 * y + 2), inside(2 * y - 3), fine.width, sums);
    mean(low);
    move_row(inside(2 * y + 3), inside(2 * y - 2), fine.width, sums);
    mean(high);
    halve_rows(low.data(), high.data(), half, out(y));
  }
}

}  // namespace

template <class T>
ROW_FUNCTION void edf_expand_row(const T* near, const T* far, int fine_width, T* scratch, T* __restrict out) {
  const int half = fine_width / 2;
  T* __restrict sums = scratch + 1;
  for (int i = 0; i < half; ++i) sums[i] = static_cast<T>(3 * near[i] + far[i]);
  sums[-1] = sums[0];
  sums[half] = sums[half - 1];
  for (int i = 0; i < half; ++i) {
    out[2 * i] = static_cast<T>(static_cast<T>(3 * sums[i] + sums[i - 1]) / 16);
    out[2 * i + 1] = static_cast<T>(static_cast<T>(3 * sums[i] + sums[i + 1]) / 16);
  }
}
template void edf_expand_row(const uint16_t*, const uint16_t*, int, uint16_t*, uint16_t*);
template void edf_expand_row(const int32_t*, const int32_t*, int, int32_t*, int32_t*);

EdfPyramid::EdfPyramid(const EdfGeometry& geometry) : geometry_(geometry), base_(geometry.plane.area() * 4) {
  size_t total = 0;
  for (size_t level = 0; level < geometry.levels.size(); ++level) {
    offsets_.push_back(total);
    if (level > 0) total += geometry.levels[level].area() * 4;
  }
  coarse_ = EdfBuffer<uint16_t>(total);
}

size_t EdfPyramid::base_place(int channel, int y) const {
  const EdfSize plane = geometry_.plane;
  return static_cast<size_t>(channel) * plane.area() + static_cast<size_t>(y) * static_cast<size_t>(plane.width);
}

size_t EdfPyramid::place(int channel, int level, int y) const {
  const EdfSize size = geometry_.levels[static_cast<size_t>(level)];
  return offsets_[static_cast<size_t>(level)] + static_cast<size_t>(channel) * size.area() +
         static_cast<size_t>(y) * static_cast<size_t>(size.width);
}

void EdfPyramid::build(const EdfFrame& frame) {
  split(frame);
  for (int level = 0; level <= geometry_.count; ++level) reduce(level);
}

// `edf_extract_channel` of all three, and the grey of `edf_build_focus`.
void EdfPyramid::split(const EdfFrame& frame) {
  const int width = geometry_.plane.width;
  platform::for_rows(geometry_.plane.height, [&](int first, int last) {
    std::vector<uint8_t> bgr(3 * static_cast<size_t>(width));
    for (int y = first; y < last; ++y) {
      frame.row(y, bgr.data());
      uint8_t* rows[4];
      for (int c = 0; c < 4; ++c) rows[c] = base_.data() + base_place(c, y);
      split_row(bgr.data(), width, rows[0], rows[1], rows[2]);
      grey_row(rows[0], rows[1], rows[2], width, rows[3]);
    }
  });
}

void EdfPyramid::reduce(int level) {
  const EdfSize fine = geometry_.levels[static_cast<size_t>(level)];
  const EdfSize coarse = geometry_.levels[static_cast<size_t>(level) + 1];
  const int half_width = fine.width / 2, half_height = fine.height / 2;
  const auto out = [&](int channel) {
    return [&, channel](int y) { return coarse_.data() + place(channel, level + 1, y); };
  };
  platform::for_rows(half_height, edf_band(fine.width), [&](int first, int last) {
    for (int c = 0; c < kEdfGrey; ++c) {
      if (level == 0)
        reduce_colour<uint8_t>([&](int y) { return base_row(c, y); }, fine, 16, first, last, out(c));
      else
        reduce_colour<uint16_t>([&](int y) { return row(c, level, y); }, fine, 1, first, last, out(c));
    }
    for (int y = first; y < last; ++y) {  // `edf_focus_level`
      uint16_t* to = out(kEdfGrey)(y);
      if (level == 0)
        halve_rows(base_row(kEdfGrey, 2 * y), base_row(kEdfGrey, 2 * y + 1), half_width, to);
      else
        halve_rows(row(kEdfGrey, level, 2 * y), row(kEdfGrey, level, 2 * y + 1), half_width, to);
    }
    if (coarse.width > half_width)
      for (int c = 0; c < 4; ++c)
        for (int y = first; y < last; ++y) out(c)(y)[half_width] = out(c)(y)[half_width - 1];
  });
  if (coarse.height > half_height)
    for (int c = 0; c < 4; ++c) std::copy_n(out(c)(half_height - 1), coarse.width, out(c)(half_height));
}
