#include "app/process/adjust/change_by_colour.h"

#include <atomic>
#include <bit>
#include <cstring>
#include <vector>

#include "platform/memory.h"
#include "platform/parallel.h"

namespace {

constexpr size_t kColours = size_t{1} << 24, kWords = kColours / 64;
constexpr int kWorthwhile = 1 << 20;  // pixels; below, the tables cost more than they save
constexpr int kWidth = 4096;          // of the image of colours: its rows have no padding

uint32_t colour_at(const uint8_t* bgr) {
  return static_cast<uint32_t>(bgr[0] | bgr[1] << 8 | bgr[2] << 16);
}

// One bit for each colour that occurs.
std::vector<uint64_t> find_colours(const DibView& in) {
  std::vector<uint64_t> found(kWords);
  platform::for_rows(in.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      const uint8_t* p = in.row(y);
      for (int x = 0; x < in.width; ++x, p += 3) {
        const uint32_t colour = colour_at(p);
        const std::atomic_ref<uint64_t> word(found[colour / 64]);
        const uint64_t bit = uint64_t{1} << colour % 64;
        if (!(word.load(std::memory_order_relaxed) & bit)) word.fetch_or(bit, std::memory_order_relaxed);
      }
    }
  });
  return found;
}

template <class F>
void each_colour(const std::vector<uint64_t>& found, F f) {
  for (size_t i = 0; i < found.size(); ++i) {
    for (uint64_t word = found[i]; word; word &= word - 1) {
      f(static_cast<uint32_t>(i * 64 + static_cast<size_t>(std::countr_zero(word))));
    }
  }
}

}  // namespace

Result change_by_colour(PackedDib& image, const Change& change) {
  const int64_t pixels = static_cast<int64_t>(image.width()) * image.height();
  if (image.bits() != 24 || image.raw() || pixels < kWorthwhile) return change(image);
  const std::vector<uint64_t> found = find_colours(image.view());
  int64_t count = 0;
  for (const uint64_t word : found) count += std::popcount(word);
  if (count > pixels / 3) return change(image);

  PackedDib colours = PackedDib::create(kWidth, static_cast<int>((count + kWidth - 1) / kWidth), 24);
  const platform::BigBlock table = platform::big_block(kColours * 4);  // only the entries of `found` are set
  if (!colours || !table) return change(image);
  const DibEdit list = colours.edit();
  memset(list.row(list.height - 1), 0, list.stride);
  uint8_t* next = list.rows;
  each_colour(found, [&](uint32_t colour) {
    next[0] = static_cast<uint8_t>(colour), next[1] = static_cast<uint8_t>(colour >> 8);
    next[2] = static_cast<uint8_t>(colour >> 16);
    next += 3;
  });
  if (const Result result = change(colours); result != Result::Done) return result;
  const uint8_t* changed = colours.view().rows;
  each_colour(found, [&](uint32_t colour) {
    memcpy(&table[size_t{colour} * 4], changed, 3);
    changed += 3;
  });

  const DibEdit out = image.edit();
  if (!out.rows) return Result::NoMemory;
  platform::for_rows(out.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      uint8_t* p = out.row(y);
      for (int x = 0; x < out.width; ++x, p += 3) memcpy(p, &table[size_t{colour_at(p)} * 4], 3);
    }
  });
  return Result::Done;
}
