#include <cmath>

#include "app/bitmap/engine.h"
#include "app/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

using Shares = std::array<double, 256>;  // of the pixels up to each level

double luminance(const uint8_t* bgr) {
  return 0.299 * bgr[2] + 0.587 * bgr[1] + 0.114 * bgr[0];
}

ROW_FUNCTION void level_row(const uint8_t* bgr, int width, uint8_t* levels) {
  for (int x = 0; x < width; ++x)
    levels[x] = static_cast<uint8_t>(0.299 * bgr[3 * x + 2] + 0.587 * bgr[3 * x + 1] + 0.114 * bgr[3 * x]);
}

uint8_t cut(double value) {
  return static_cast<uint8_t>(std::clamp(value, 0.0, 255.0));
}

Shares shares_of(const Counts& counts) {
  int64_t total = 0, up_to = 0;
  for (const int64_t n : counts) total += n;
  Shares shares;
  for (size_t i = 0; i < 256; ++i) {
    up_to += counts[i];
    shares[i] = static_cast<double>(up_to) / static_cast<double>(total);
  }
  return shares;
}

double equalized(int mapping, double share) {
  static const double e = std::exp(1.0), range = std::log(e + 255);
  if (mapping == kEqualizeLinear) return 255 * share;
  return mapping == kEqualizeExp ? 50 * std::log(163.3133 * share + 1) : std::exp(range * share) - e;
}

// From the level that more than 3 % of the pixels reach to the last one that less than 97 % do.
Levels best_fit(const Shares& shares, int high_if_none) {
  const auto low = std::find_if(shares.begin(), shares.end(), [](double share) { return share > 0.03; });
  const auto above = std::find_if(shares.begin(), shares.end(), [](double share) { return share >= 0.97; });
  return {static_cast<int>(low - shares.begin()),
          above == shares.begin() ? high_if_none : static_cast<int>(above - shares.begin()) - 1};
}

struct Tile {
  int x, y, width, height;  // y: stored rows
};

// levels: room for a row of the tile.
void equalize_tile(const DibEdit& edit, const Tile& tile, int mapping, uint8_t* levels) {
  const auto row = [&](int y) { return edit.row(tile.y + y) + tile.x * edit.bits / 8; };
  Counts counts{};
  for (int y = 0; y < tile.height; ++y) {
    const uint8_t* from = row(y);
    if (edit.bits == 24) {
      level_row(from, tile.width, levels);
      from = levels;
    }
    for (int x = 0; x < tile.width; ++x) ++counts[from[x]];
  }
  const Shares shares = shares_of(counts);
  const bool fits = mapping == kEqualizeBestFit;
  const auto [low, high] = best_fit(shares, 0);
  if (fits && high - low <= 4) return;

  std::array<double, 256> target{};
  for (size_t i = 0; i < 256 && !fits; ++i)
    if (counts[i] != 0) target[i] = equalized(mapping, shares[i]);
  if (edit.bits == 8) {
    ByteTable table;
    if (fits)
      table = stretch_table({low, high});
    else
      std::transform(target.begin(), target.end(), table.begin(), cut);
    for (int y = 0; y < tile.height; ++y)
      for (uint8_t *p = row(y), *end = p + tile.width; p < end; ++p) *p = table[*p];
    return;
  }
  // A pixel keeps its hue: its luminance goes to the new level.
  for (int y = 0; y < tile.height; ++y) {
    for (uint8_t *p = row(y), *end = p + 3 * tile.width; p < end; p += 3) {
      const double level = luminance(p);
      if (level == 0) continue;
      double wanted = target[static_cast<size_t>(level)];
      if (fits) wanted = level < low ? 0 : level > high ? 255 : (level - low) * 255 / (high - low);
      const double factor = wanted / level;
      for (int c = 0; c < 3; ++c) p[c] = cut(p[c] * factor);
    }
  }
}

}  // namespace

int dib_equalize(PackedDib& image, int mapping) {
  const int depth = depth_of(image);
  if (depth < 8 || mapping < kEqualizeLinear || mapping > kEqualizeBestFit) return 0;
  const DibView in = image.view();
  PackedDib levels = image;
  if (depth == 24) {
    levels = PackedDib::create(in.width, in.height, 8);
    if (!levels) return 0;
    const DibEdit out = levels.edit();
    platform::for_rows(in.height, [&](int first, int last) {
      for (int y = first; y < last; ++y) level_row(in.row(y), in.width, out.row(y));
    });
  }
  const Shares shares = shares_of(count_indexes(levels.view()));
  levels = {};  // or the image would be copied before it changes
  if (mapping == kEqualizeBestFit) return map_bytes(image, stretch_table(best_fit(shares, 255)));
  ByteTable table;
  for (size_t i = 0; i < 256; ++i) table[i] = cut(equalized(mapping, shares[i]));
  return map_bytes(image, table);
}

int dib_equalize_tiles(PackedDib& image, int mapping, int tile_side) {
  const int depth = depth_of(image);
  if (depth < 8 || mapping < kEqualizeLinear || mapping > kEqualizeBestFit || tile_side < 1) return 0;
  const int columns = image.width() / tile_side, rows = image.height() / tile_side;
  if (columns == 0 || rows == 0) return 1;
  const DibEdit edit = image.edit();
  if (!edit.rows) return 0;
  // Tiles count from the top left; the last ones reach to the edges.
  platform::for_rows(rows, [&](int first, int last) {
    std::vector<uint8_t> levels(static_cast<size_t>(edit.width));
    for (int row = first; row < last; ++row) {
      const int top = row * tile_side, bottom = row + 1 == rows ? edit.height : top + tile_side;
      for (int column = 0; column < columns; ++column) {
        const int left = column * tile_side, right = column + 1 == columns ? edit.width : left + tile_side;
        equalize_tile(edit, {left, edit.height - bottom, right - left, bottom - top}, mapping, levels.data());
      }
    }
  });
  return 1;
}

int dib_enhance_filter(PackedDib& image, int size, int passes, int strength, int tile_side, int rank, int filter,
                       int tiled, int mapping) {
  static constexpr const char* kKernels[][3] = {
      {"lopass 3x3", "lopass 5x5", "lopass 7x7"},
      {"hipass 3x3", "hipass 5x5", "hipass 7x7"},
      {"gauss 3x3", "gauss 5x5", "gauss 7x7"},
      {"higauss 5x5", "higauss 7x7", "higauss 9x9"},
      {},
      {"unsharp 3x3", "unsharp 5x5", "unsharp 7x7"},
  };
  if (filter == kEnhanceEqualization)
    return tiled ? dib_equalize_tiles(image, mapping, tile_side) : dib_equalize(image, mapping);
  if (size < 0 || size > 2) return 0;
  switch (filter) {
    case kEnhanceLowPass:
    case kEnhanceHighPass:
    case kEnhanceGauss:
    case kEnhanceHighGauss:
    case kEnhanceSharpness:
      return dib_convolve(image, *dib_builtin_kernel(kKernels[filter][size]), passes, strength);
    case kEnhanceMedian:
      return dib_rank_filter(image, 3 + 2 * size, passes, 50);
    case kEnhanceRank:
      return dib_rank_filter(image, 3 + 2 * size, passes, rank);
    default:
      return 0;  // Flatten: nothing is computed
  }
}
