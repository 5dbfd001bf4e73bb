#include <cmath>
#include <vector>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/luminance.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

// White is what lies above the threshold, or with `tie` on it.
ROW_FUNCTION void whiten_row(const uint8_t* bgr, int width, double threshold, bool tie, uint8_t* white) {
  const int below = static_cast<int>(100 * threshold) - tie;
  for (int x = 0; x < width; ++x)
    white[x] = luminance_in_hundredths(bgr[3 * x], bgr[3 * x + 1], bgr[3 * x + 2]) > below;
}

ByteTable curve_table(const std::array<int32_t, 256>& curve) {
  ByteTable table;
  for (size_t i = 0; i < 256; ++i) table[i] = static_cast<uint8_t>(curve[i]);
  return table;
}

// Those of 16 bits; white is what lies above the threshold.
Result binarize_samples(PackedDib& image, double threshold) {
  PackedDib grey = image, result = PackedDib::create(image.width(), image.height(), 1);
  if (!result || (image.bits() == 24 && dib_to_gray(grey) != Result::Done)) return Result::NoMemory;
  const PackedDib low = grey.low_bits();
  const DibView upper = grey.view(), lower = low.view();
  const DibEdit out = result.edit();
  const auto black = static_cast<int>(std::lround(threshold * kSamplesPerLevel));
  platform::for_rows(out.height, [&](int first, int last) {
    std::vector<uint8_t> white(static_cast<size_t>(out.width));
    for (int y = first; y < last; ++y) {
      for (int x = 0; x < out.width; ++x)
        white[static_cast<size_t>(x)] = (upper.row(y)[x] << 8 | lower.row(y)[x]) > black;
      pack_row(white.data(), out.width, 1, out.row(y));
    }
  });
  result.set_resolution(image.resolution());
  image = std::move(result);
  return Result::Done;
}

}  // namespace

Result dib_apply_curves(PackedDib& image, const DibCurves& curves) {
  const int depth = depth_of(image);
  const ByteTable all = curve_table(curves[0]);
  if (depth < 8 || !dib_is_color(image)) return map_values(image, all);
  std::array<ByteTable, 3> tables;  // red, green, blue: behind the common curve
  for (size_t c = 0; c < 3; ++c) {
    const ByteTable own = curve_table(curves[c + 1]);
    for (size_t i = 0; i < 256; ++i) tables[c][i] = own[all[i]];
  }
  return map_values(image, tables[2], tables[1], tables[0]);
}

Result dib_stretch_range(PackedDib& image, double& low, double& high) {
  if (depth_of(image) == 0) return Result::Failed;
  if (high == low) high = low + 1;
  const double samples = image.low_bits() ? kSamplesPerLevel : 1;
  const Levels levels{static_cast<int>(std::lround(low * samples)), static_cast<int>(std::lround(high * samples))};
  if (image.low_bits() && levels.low == 0 && levels.high == 65535) return Result::Unchanged;
  const LevelScale scale = image.level_scale();
  const Result done = stretch_values(image, levels, levels, levels);
  if (done == Result::Done && scale) image.set_level_scale({scale.count(low), scale.count(high)});  // not rounded
  return done;
}

Result dib_auto_range(PackedDib& image, double& low, double& high) {
  if (depth_of(image) == 0) return Result::Failed;
  const double samples = static_cast<double>(image.width()) * image.height();
  Levels common{65535, 65535};
  for (const auto& counts : count_samples(image)) {
    const Levels levels =
        find_levels(counts, static_cast<int64_t>(samples * 0.5 / 100), static_cast<int64_t>(samples * 99.5 / 100));
    common = {std::min(common.low, levels.low), std::min(common.high, levels.high)};
  }
  if (common.high < common.low) {  // one level alone: no range to stretch
    low = 0;
    high = 255;
    return Result::Unchanged;
  }
  low = common.low;
  high = std::max(common.high, common.low + 1);
  if (image.low_bits()) low /= kSamplesPerLevel, high /= kSamplesPerLevel;
  return dib_stretch_range(image, low, high);
}

Result dib_binarize(PackedDib& image, double threshold) {
  if (image.low_bits()) return binarize_samples(image, threshold);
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
  PackedDib result = PackedDib::create(in.width, in.height, 1);  // its table is black and white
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

double dib_median_threshold(const PackedDib& image) {
  std::vector<int64_t> counts;
  if (image.low_bits()) {
    PackedDib grey = image;
    if (image.bits() == 24 && dib_to_gray(grey) != Result::Done) return 0;
    counts = std::move(count_samples(grey)[0]);
  } else {
    std::array<int32_t, 256> levels;
    if (!dib_histogram(image, levels, kDibLuminance)) return 0;
    counts.assign(levels.begin(), levels.end());
  }
  const int64_t half = int64_t{image.width()} * image.height() / 2;
  int64_t before = counts[0], up_to = before;
  size_t level = 1;
  for (;; ++level) {
    up_to = before + counts[level];
    if (up_to > half || level + 1 == counts.size()) break;
    before = up_to;
  }
  // Only images without a table take the distance of the lower level by its amount.
  const int64_t below = image.bits() == 24 ? std::abs(half - before) : half - before;
  if (below < up_to - half) --level;
  return static_cast<double>(level) / (image.low_bits() ? kSamplesPerLevel : 1);
}
