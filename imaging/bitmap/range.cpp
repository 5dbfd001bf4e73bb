#include <vector>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/luminance.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

// Sets white[x] to 1 if the pixel's luminance is above the threshold or, with `tie`, equal to it, and otherwise to 0.
ROW_FUNCTION void whiten_row(const uint8_t* bgr, int width, int threshold, bool tie, uint8_t* white) {
  const int below = 100 * threshold - tie;
  for (int x = 0; x < width; ++x)
    white[x] = luminance_in_hundredths(bgr[3 * x], bgr[3 * x + 1], bgr[3 * x + 2]) > below;
}

ByteTable curve_table(const std::array<int32_t, 256>& curve) {
  ByteTable table;
  for (size_t i = 0; i < 256; ++i) table[i] = static_cast<uint8_t>(curve[i]);
  return table;
}

}  // namespace

Result dib_apply_curves(PackedDib& image, const DibCurves& curves) {
  const int depth = depth_of(image);
  const ByteTable all = curve_table(curves[0]);
  if (depth < 8 || !dib_is_color(image)) return map_values(image, all);
  // The tables for red, green and blue. Each applies the common curve first, and then the channel's own.
  std::array<ByteTable, 3> tables;
  for (size_t c = 0; c < 3; ++c) {
    const ByteTable own = curve_table(curves[c + 1]);
    for (size_t i = 0; i < 256; ++i) tables[c][i] = own[all[i]];
  }
  return map_values(image, tables[2], tables[1], tables[0]);
}

Result dib_stretch_range(PackedDib& image, int& low, int& high) {
  if (depth_of(image) == 0) return Result::Failed;
  if (high == low) high = low + 1;
  return map_values(image, stretch_table({low, high}));
}

Result dib_auto_range(PackedDib& image, int& low, int& high) {
  if (depth_of(image) == 0) return Result::Failed;
  const double samples = static_cast<double>(image.width()) * image.height();
  Levels common{255, 255};
  for (const Counts& counts : count_colours(image)) {
    const Levels levels =
        find_levels(counts, static_cast<int64_t>(samples * 0.5 / 100), static_cast<int64_t>(samples * 99.5 / 100));
    common = {std::min(common.low, levels.low), std::min(common.high, levels.high)};
  }
  // If nearly all samples of the darkest channel have the same level, there is no range to stretch, and the image stays
  // as it is.
  if (common.high < common.low) {
    low = 0;
    high = 255;
    return Result::Unchanged;
  }
  low = common.low;
  high = common.high;
  return dib_stretch_range(image, low, high);
}

Result dib_binarize(PackedDib& image, int threshold) {
  const int depth = depth_of(image);
  if (depth == 0) return Result::Failed;
  const DibView in = image.view();
  if (depth == 1) {
    image.set_colours(2);
    const DibEdit edit = image.edit();
    if (!edit.rows) return Result::NoMemory;
    for (uint8_t* entry : {edit.table, edit.table + 4}) {
      uint8_t white = 0;
      whiten_row(entry, 1, threshold, threshold >= 128, &white);
      memset(entry, white ? 255 : 0, 3);
    }
    return Result::Done;
  }
  PackedDib result = PackedDib::create(in.width, in.height, 1);  // the table of this image is black and white
  if (!result) return Result::NoMemory;
  const DibEdit out = result.edit();
  const bool tie = threshold > 128;
  std::array<uint8_t, 256> white{};
  for (int i = 0; i < in.table_size(); ++i)
    whiten_row(in.table + 4 * i, 1, threshold, tie, &white[static_cast<size_t>(i)]);
  platform::for_rows(in.height, [&](int first, int last) {
    std::vector<uint8_t> pixels(static_cast<size_t>(in.width));
    for (int y = first; y < last; ++y) {
      if (depth == 24) {
        whiten_row(in.row(y), in.width, threshold, tie, pixels.data());
      } else {
        unpack_row(in.row(y), 0, in.width, depth, pixels.data());
        for (uint8_t& p : pixels) p = white[p];
      }
      pack_row(pixels.data(), in.width, 1, out.row(y));
    }
  });
  result.set_resolution(image.resolution());
  image = std::move(result);
  return Result::Done;
}

int dib_median_threshold(const PackedDib& image) {
  std::array<int32_t, 256> counts;
  if (!dib_histogram(image, counts, kDibLuminance)) return 0;
  const int64_t half = int64_t{image.width()} * image.height() / 2;
  int64_t before = counts[0], up_to = before;
  int level = 1;
  for (;; ++level) {
    up_to = before + counts[static_cast<size_t>(level)];
    if (up_to > half || level == 255) break;
    before = up_to;
  }
  // The distance of `before` from half of all pixels. In an image with a table it keeps its sign: it is negative if
  // more than half of the pixels are black, and the result is then level 0.
  const int64_t below = image.bits() == 24 ? std::abs(half - before) : half - before;
  return below < up_to - half ? level - 1 : level;
}
