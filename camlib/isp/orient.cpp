#include "camlib/isp/orient.h"

#include <algorithm>

#include "platform/parallel.h"

namespace {

// Calls f with three template arguments: the type of a pixel's elements, the number of these elements, and the number
// of the pixel's colours.
template <class F>
void with_format(IspFormat format, F&& f) {
  switch (format) {
    case IspFormat::Rgb24:
      return f.template operator()<uint8_t, 3, 3>();
    case IspFormat::Rgb48:
      return f.template operator()<uint16_t, 3, 3>();
    case IspFormat::Rgb32:
      return f.template operator()<uint8_t, 4, 3>();
    case IspFormat::Grey8:
      return f.template operator()<uint8_t, 1, 1>();
    case IspFormat::Grey16:
      return f.template operator()<uint16_t, 1, 1>();
  }
}

// How a raw frame is scaled to the picture's size: the average of `shrink` columns becomes one column, and one row
// becomes `stretch` rows. For a region, the picture's height may not be an exact multiple of the raw frame's height, so
// `stretch` is rounded to the nearest whole number.
struct Resampling {
  Resampling(int from_width, int from_height, int width, int height)
      : shrink(std::max(from_width / width, 1)),
        stretch(std::max((height + from_height / 2) / from_height, 1)),
        first_column(from_width % width / 2) {}
  int shrink, stretch, first_column;
};

}  // namespace

void turn_picture(IspFormat format, const uint8_t* from, int width, int height, const IspTurn& t, uint8_t* to) {
  constexpr int kTile = 32;  // number of source rows that a quarter turn keeps in the cache
  with_format(format, [&]<class E, int Step, int Colors>() {
    const size_t pitch = isp_row_bytes(format, width);
    const int out_width = t.quarter ? height : width, out_height = t.quarter ? width : height;
    const size_t out_pitch = isp_row_bytes(format, out_width);
    const E max = static_cast<E>(t.max);
    // Returns the place in `from` of the pixel that comes to (x, y) in the turned picture.
    const auto place = [&](int x, int y) {
      if (t.quarter == 90) {
        const int column = x;
        x = width - 1 - y;
        y = column;
      } else if (t.quarter) {
        const int column = x;
        x = y;
        y = height - 1 - column;
      }
      x = t.flip_x ? width - 1 - x : x;
      y = t.flip_y ? height - 1 - y : y;
      return static_cast<ptrdiff_t>(pitch) * y + static_cast<ptrdiff_t>(sizeof(E)) * Step * x;
    };
    const ptrdiff_t origin = place(0, 0);
    const ptrdiff_t right = out_width > 1 ? place(1, 0) - origin : 0, up = out_height > 1 ? place(0, 1) - origin : 0;
    platform::for_rows(out_height, kTile, [&](int first, int last) {
      const int tile = t.quarter ? kTile : out_width;
      for (int start = 0; start < out_width; start += tile) {
        for (int y = first; y < last; ++y) {
          const uint8_t* in = from + origin + up * y + right * start;
          E* out = reinterpret_cast<E*>(to + out_pitch * static_cast<size_t>(y)) + static_cast<size_t>(start) * Step;
          for (int x = start; x < std::min(start + tile, out_width); ++x, in += right, out += Step) {
            const E* pixel = reinterpret_cast<const E*>(in);
            for (int c = 0; c < Colors; ++c) out[c] = t.negative ? static_cast<E>(max - pixel[c]) : pixel[c];
          }
        }
      }
    });
  });
}

void resample_to_output(IspFormat format, const uint8_t* from, int from_width, int from_height, uint8_t* to, int width,
                        int height) {
  with_format(format, [&]<class E, int Step, int Colors>() {
    const size_t pitch = isp_row_bytes(format, from_width), out_pitch = isp_row_bytes(format, width);
    const Resampling r(from_width, from_height, width, height);
    const auto element = [&](int x, int y, int c) -> uint32_t {
      const E* row = reinterpret_cast<const E*>(from + pitch * static_cast<size_t>(y));
      if (from_width < width) return row[static_cast<int64_t>(x) * from_width / width * Step + c];
      uint32_t sum = 0;
      for (int i = 0; i < r.shrink; ++i) sum += row[(r.first_column + x * r.shrink + i) * Step + c];
      return sum / static_cast<uint32_t>(r.shrink);
    };
    platform::for_rows(height, [&](int first, int last) {
      for (int y = first; y < last; ++y) {
        const int source = from_height > height ? static_cast<int>(static_cast<int64_t>(y) * from_height / height)
                                                : std::min(y / r.stretch, from_height - 1);
        const int next = std::min(source + 1, from_height - 1);  // the last row has no next row, and counts twice
        const bool between = from_height < height && y % r.stretch != 0;
        E* out = reinterpret_cast<E*>(to + out_pitch * static_cast<size_t>(y));
        for (int x = 0; x < width; ++x, out += Step) {
          for (int c = 0; c < Colors; ++c) {
            const uint32_t v = element(x, source, c);
            out[c] = static_cast<E>(between ? (v + element(x, next, c)) / 2 : v);
          }
        }
      }
    });
  });
}

std::vector<uint8_t> levels_of_samples(const std::vector<uint8_t>& levels, int from_width, int from_height, int width,
                                       int height) {
  const Resampling r(from_width, from_height, width, height);
  std::vector<uint8_t> samples;
  samples.reserve(static_cast<size_t>(from_width) * static_cast<size_t>(from_height));
  for (int y = 0; y < from_height; ++y) {
    const auto row = levels.begin() + static_cast<ptrdiff_t>(width) * (y * height / from_height);
    for (int x = 0; x < from_width; ++x)
      samples.push_back(row[std::clamp((x - r.first_column) / r.shrink, 0, width - 1)]);
  }
  return samples;
}

RawRect resampled_from(const RawRect& part, int from_width, int from_height, int width, int height) {
  const Resampling r(from_width, from_height, width, height);
  return {r.first_column + part.left * r.shrink, part.top / r.stretch, r.first_column + part.right * r.shrink,
          part.bottom / r.stretch};
}
