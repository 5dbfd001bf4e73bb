#include "imaging/bitmap/pixels.h"

#include <cmath>

#include "platform/mutex.h"

namespace bitmap {
namespace {

// Blue, green and red take turns. Groups of twelve bytes keep the loads ahead of the stores.
void map_row(uint8_t* row, int bytes, const ByteTable& blue, const ByteTable& green, const ByteTable& red) {
  const uint8_t* const tables[] = {blue.data(), green.data(), red.data()};
  constexpr int kGroup = 12;
  int i = 0;
  for (; i + kGroup <= bytes; i += kGroup) {
    uint8_t old[kGroup], changed[kGroup];
    memcpy(old, row + i, kGroup);
    for (int k = 0; k < kGroup; ++k) changed[k] = tables[k % 3][old[k]];
    memcpy(row + i, changed, kGroup);
  }
  for (; i < bytes; ++i) row[i] = tables[i % 3][row[i]];
}

Result map_rows(PackedDib& image, const ByteTable& blue, const ByteTable& green, const ByteTable& red) {
  const DibEdit edit = image.edit();
  if (!edit.rows) return Result::NoMemory;
  platform::for_rows(edit.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) map_row(edit.row(y), edit.width * edit.bits / 8, blue, green, red);
  });
  return Result::Done;
}

// count(y, counts) adds one row; counts are uint32_t and hold one band.
template <size_t N, class F>
std::array<Counts, N> count_rows(int height, const F& count) {
  std::array<Counts, N> total{};
  platform::Mutex lock;
  platform::for_rows(height, [&](int first, int last) {
    std::array<std::array<uint32_t, 256>, N> here{};
    for (int y = first; y < last; ++y) count(y, here);
    const platform::Lock guard(lock);
    for (size_t c = 0; c < N; ++c)
      for (size_t i = 0; i < 256; ++i) total[c][i] += here[c][i];
  });
  return total;
}

std::array<Counts, 3> count_pixels(const DibView& view) {
  return count_rows<3>(view.height, [&](int y, auto& counts) {
    const uint8_t* p = view.row(y);
    for (int x = 0; x < view.width; ++x, p += 3) ++counts[0][p[0]], ++counts[1][p[1]], ++counts[2][p[2]];
  });
}

// New values of samples with 16 bits, whose upper 8 are the picture's and whose lower 8 stand beside it.
using DeepTable = std::vector<uint16_t>;

// A table as it was before its values were rounded: where it climbs or falls by steps of one level, evenly.
std::array<double, 256 + 1> smooth_table(const ByteTable& table) {
  std::array<double, 256 + 1> smooth{};
  for (size_t first = 0, end = 1; first < 256; first = end++) {
    while (end < 256 && table[end] == table[first]) ++end;
    const int value = table[first], before = first > 0 ? table[first - 1] : value,
              next = end < 256 ? table[end] : value;
    const bool steps = std::abs(next - value) == 1 && value - before == next - value;
    for (size_t i = first; i < end; ++i) {
      const double place = (static_cast<double>(i - first) + 0.5) / static_cast<double>(end - first) - 0.5;
      smooth[i] = value + (steps ? (next - value) * place : 0);
    }
  }
  smooth[256] = smooth[255];
  return smooth;
}

// Between two levels the new values lie between theirs.
DeepTable deep_table(const ByteTable& table) {
  const auto smooth = smooth_table(table);
  DeepTable deep(65536);
  for (size_t sample = 0; sample < 65536; ++sample) {
    const size_t level = sample / kSamplesPerLevel, part = sample % kSamplesPerLevel;
    deep[sample] = static_cast<uint16_t>(std::lround(smooth[level] * static_cast<double>(kSamplesPerLevel - part) +
                                                     smooth[level + 1] * static_cast<double>(part)));
  }
  return deep;
}

DeepTable deep_stretch(Levels levels) {
  DeepTable deep(65536);
  const int64_t first = levels.low, range = std::max(levels.high - levels.low, 1);
  for (int64_t sample = 0; sample < 65536; ++sample)
    deep[static_cast<size_t>(sample)] =
        static_cast<uint16_t>(std::clamp<int64_t>(((sample - first) * 65535 + range / 2) / range, 0, 65535));
  return deep;
}

Result map_deep(PackedDib& image, const std::array<DeepTable, 3>& tables) {
  const LevelScale scale = image.level_scale();
  PackedDib low = image.low_bits();
  const DibEdit lower = low.edit(), upper = lower.rows ? image.edit() : DibEdit();
  if (!upper.rows) return Result::NoMemory;
  const size_t channels = upper.bits == 24 ? 3 : 1;
  platform::for_rows(upper.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      uint8_t *high = upper.row(y), *rest = lower.row(y);
      for (int x = 0; x < upper.width; ++x) {
        for (size_t c = 0; c < channels; ++c, ++high, ++rest) {
          const uint16_t value = tables[c][static_cast<size_t>(*high << 8 | *rest)];
          *high = static_cast<uint8_t>(value >> 8);
          *rest = static_cast<uint8_t>(value);
        }
      }
    }
  });
  image.set_level_scale(scale);
  image.set_low_bits(std::move(low));
  return Result::Done;
}

}  // namespace

void unpack_row(const uint8_t* row, int x, int width, int bits, uint8_t* indexes) {
  for (int i = 0; i < width; ++i) indexes[i] = static_cast<uint8_t>(index_at(row, x + i, bits));
}

void pack_row(const uint8_t* indexes, int width, int bits, uint8_t* row) {
  const int per_byte = 8 / bits;
  for (int x = 0; x < width; x += per_byte) {
    int byte = 0;
    for (int i = 0; i < per_byte; ++i) byte = byte << bits | (x + i < width ? indexes[x + i] : 0);
    row[x / per_byte] = static_cast<uint8_t>(byte);
  }
}

Result map_values(PackedDib& image, const ByteTable& blue, const ByteTable& green, const ByteTable& red) {
  const int depth = depth_of(image);
  if (depth == 0) return Result::Failed;
  if (image.low_bits()) {
    if (depth == 8 && (blue != green || green != red) && dib_set_bit_count(image, 24) != Result::Done)
      return Result::NoMemory;
    return map_deep(image, {deep_table(blue), deep_table(green), deep_table(red)});
  }
  if (depth == 24) return map_rows(image, blue, green, red);
  const DibEdit edit = image.edit();
  if (!edit.rows) return Result::NoMemory;
  for (uint8_t* entry = edit.table; entry < edit.table + 4 * edit.colours; entry += 4)
    entry[0] = blue[entry[0]], entry[1] = green[entry[1]], entry[2] = red[entry[2]];
  return Result::Done;
}

Result stretch_values(PackedDib& image, Levels blue, Levels green, Levels red) {
  const LevelScale scale = image.level_scale();
  const double samples = image.low_bits() ? kSamplesPerLevel : 1;
  const Result done = image.low_bits()
                          ? map_deep(image, {deep_stretch(blue), deep_stretch(green), deep_stretch(red)})
                          : map_values(image, stretch_table(blue), stretch_table(green), stretch_table(red));
  if (done != Result::Done || !scale) return done;
  if (blue == green && green == red)
    image.set_level_scale({scale.count(blue.low / samples), scale.count(std::max(blue.high, blue.low + 1) / samples)});
  else if (image.low_bits())
    image.set_level_scale({0, 65535});  // also what had 12 bits fills 16 now
  return done;
}

Result map_bytes(PackedDib& image, const ByteTable& table) {
  return depth_of(image) < 8 ? Result::Failed : map_rows(image, table, table, table);
}

Result map_samples(PackedDib& image, const std::vector<uint16_t>& table) {
  return map_deep(image, {table, table, table});
}

Counts count_indexes(const DibView& view) {
  return count_rows<1>(view.height, [&](int y, auto& counts) {
    const uint8_t* row = view.row(y);
    if (view.bits == 8)
      for (int x = 0; x < view.width; ++x) ++counts[0][row[x]];
    else
      for (int x = 0; x < view.width; ++x) ++counts[0][static_cast<size_t>(index_at(row, x, view.bits))];
  })[0];
}

std::array<Counts, 3> count_colours(const PackedDib& image) {
  const DibView view = image.view();
  if (view.bits == 24) return count_pixels(view);
  std::array<Counts, 3> counts{};
  const Counts indexes = count_indexes(view);
  for (size_t i = 0; i < static_cast<size_t>(view.table_size()); ++i)
    for (size_t c = 0; c < 3; ++c) counts[c][view.table[4 * i + c]] += indexes[i];
  return counts;
}

std::array<std::vector<int64_t>, 3> count_samples(const PackedDib& image) {
  std::array<std::vector<int64_t>, 3> all;
  const PackedDib low = image.low_bits();
  if (!low) {
    const std::array<Counts, 3> colours = count_colours(image);
    for (size_t c = 0; c < 3; ++c) all[c].assign(colours[c].begin(), colours[c].end());
    return all;
  }
  for (auto& counts : all) counts.resize(65536);
  const DibView upper = image.view(), lower = low.view();
  const size_t channels = upper.bits == 24 ? 3 : 1;
  for (int y = 0; y < upper.height; ++y) {
    const uint8_t *high = upper.row(y), *rest = lower.row(y);
    for (int x = 0; x < upper.width; ++x)
      for (size_t c = 0; c < channels; ++c) ++all[c][static_cast<size_t>(*high++ << 8 | *rest++)];
  }
  if (channels == 1) all[1] = all[2] = all[0];
  return all;
}

Levels find_levels(const std::vector<int64_t>& counts, int64_t low_count, int64_t high_count) {
  const int last = static_cast<int>(counts.size()) - 1;
  Levels levels{-1, last};
  int64_t up_to = 0;
  for (int v = 0; v <= last; ++v) {
    up_to += counts[static_cast<size_t>(v)];
    if (levels.low < 0 && up_to > low_count) levels.low = v;
    if (v == 0) levels.high = up_to <= high_count ? 0 : last;
    if (v > 0 && up_to <= high_count) levels.high = v;
  }
  levels.low = std::max(levels.low, 0);
  // With nothing cut off, the brightest that occurs; `up_to` has all samples now.
  while (up_to <= high_count && levels.high > levels.low && counts[static_cast<size_t>(levels.high)] == 0)
    --levels.high;
  return levels;
}

ByteTable stretch_table(Levels levels) {
  ByteTable table;
  for (int v = 0; v < 256; ++v) table[static_cast<size_t>(v)] = stretched(v, levels);
  return table;
}

}  // namespace bitmap
