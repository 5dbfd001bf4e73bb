#include "imaging/bitmap/pixels.h"

#include "platform/mutex.h"

namespace bitmap {
namespace {

// Maps a row whose bytes are blue, green and red in turn. In groups of twelve bytes, all bytes are read before the
// first one is written, which is faster.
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

// Returns N histograms of the whole image. count(y, counts) must add the pixels of row y to the N histograms in
// `counts`.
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
  if (depth == 24) return map_rows(image, blue, green, red);
  const DibEdit edit = image.edit();
  if (!edit.rows) return Result::NoMemory;
  for (uint8_t* entry = edit.table; entry < edit.table + 4 * edit.colours; entry += 4)
    entry[0] = blue[entry[0]], entry[1] = green[entry[1]], entry[2] = red[entry[2]];
  return Result::Done;
}

Result map_bytes(PackedDib& image, const ByteTable& table) {
  return depth_of(image) < 8 ? Result::Failed : map_rows(image, table, table, table);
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

Levels find_levels(const Counts& counts, int64_t low_count, int64_t high_count) {
  Levels levels{-1, 255};
  int64_t up_to = 0;
  for (int v = 0; v < 256; ++v) {
    up_to += counts[static_cast<size_t>(v)];
    if (levels.low < 0 && up_to > low_count) levels.low = v;
    if (v == 0) levels.high = up_to <= high_count ? 0 : 255;
    if (v > 0 && up_to <= high_count) levels.high = v;
  }
  levels.low = std::max(levels.low, 0);
  // Now `up_to` is the number of all samples. If it is at most high_count, no bright samples are cut off, and the range
  // ends at the brightest value that occurs.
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
