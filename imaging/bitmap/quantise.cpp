#include <cstdlib>
#include <vector>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

struct Winners {
  // `best` is the neuron nearest to the colour. `winner` is the nearest one when neurons that have won often count as
  // farther away.
  int best, winner;
};

// The published NeuQuant quantiser: a line of neurons learns the colours of the image, and each becomes an entry of the
// table. Every division truncates towards zero.
class NeuQuant {
 public:
  explicit NeuQuant(int colours) : size_(colours) {
    for (int i = 0; i < size_; ++i) {
      for (auto& component : levels_) component[i] = i * 4096 / size_;
      freq_[i] = 65536 / size_;
    }
  }
  void learn(const DibView& image);
  void write_table(uint8_t* table) const {
    for (int i = 0; i < size_; ++i)
      for (int c = 0; c < 3; ++c) table[4 * i + c] = to_byte((levels_[c][i] + 8) / 16);
  }

 private:
  static constexpr int kMostRadius = 32;
  int size_;
  int32_t levels_[3][256];  // blue, green and red of each neuron
  int32_t bias_[256] = {}, freq_[256];
};

// Returns the two neurons that Winners describes. Earlier victories count a little less after each call. Distance and
// index are put into one number: its minimum gives the nearest neuron, and the first one if several are equally near.
ROW_FUNCTION Winners find_winners(const int32_t (&levels)[3][256], const int* colour, int size,
                                  int32_t* __restrict freq, int32_t* __restrict bias) {
  const int32_t b = colour[0], g = colour[1], r = colour[2];
  int32_t best = INT32_MAX, winner = INT32_MAX;
  for (int i = 0; i < size; ++i) {
    const int32_t distance = std::abs(levels[0][i] - b) + std::abs(levels[1][i] - g) + std::abs(levels[2][i] - r);
    best = std::min(best, distance * 256 + i);
    winner = std::min(winner, (distance - bias[i] / 4096) * 256 + i);
    const int32_t share = freq[i] / 1024;
    freq[i] -= share;
    bias[i] += share * 1024;
  }
  return {best & 255, winner & 255};
}

ROW_FUNCTION void pull_neighbours(int32_t* __restrict levels, const int32_t* power, int count, int32_t level) {
  for (int i = 0; i < count; ++i) levels[i] -= (levels[i] - level) * power[i] / 262144;
}

void NeuQuant::learn(const DibView& image) {
  // Size of the picture in bytes, with the padding of its rows.
  const int64_t length = static_cast<int64_t>(image.stride) * image.height;
  const int64_t samples = length / 30;  // one pixel in ten is a sample
  const int64_t per_cycle = std::max<int64_t>(samples / 100, 1);
  int alpha = 1024, radius = size_ / 8 * 64, reach = 0;
  int32_t power[2 * kMostRadius - 1] = {};  // how strongly the neurons on both sides of the winner follow the colour
  const auto spread = [&] {
    reach = radius / 64 > 1 ? radius / 64 : 0;
    for (int i = 1; i < reach; ++i)
      power[kMostRadius - 1 - i] = power[kMostRadius - 1 + i] =
          alpha * ((reach * reach - i * i) * 256 / (reach * reach));
  };
  spread();
  int64_t step = 3 * 503;
  for (const int prime : {499, 491, 487}) {
    if (length % prime != 0) {
      step = 3 * prime;
      break;
    }
  }
  // Returns 16 times the byte at a position, since the neurons' levels are in sixteenths. Positions beyond the end
  // continue at the beginning: a small image may be shorter than a step, and the last sample may begin at the last
  // byte. The padding counts as 0, whatever it holds.
  const auto sample = [&, row_bytes = 3 * static_cast<size_t>(image.width)](int64_t at) {
    const auto place = static_cast<size_t>(at < length ? at : at - length);
    return place % image.stride < row_bytes ? image.rows[place] * 16 : 0;
  };
  int64_t at = 0;
  for (int64_t i = 1; i <= samples; ++i) {
    const int colour[3] = {sample(at), sample(at + 1), sample(at + 2)};
    const auto [best, winner] = find_winners(levels_, colour, size_, freq_, bias_);
    freq_[best] += 64;
    bias_[best] -= 65536;
    const int first = std::max(0, winner - reach + 1), last = std::min(size_, winner + reach);
    for (int c = 0; c < 3; ++c) {
      int32_t& level = levels_[c][winner];
      level -= (level - colour[c]) * alpha / 1024;
      if (reach != 0)
        pull_neighbours(levels_[c] + first, power + kMostRadius - 1 + first - winner, last - first, colour[c]);
    }
    at = (at + step) % length;
    if (i % per_cycle == 0) {
      alpha -= alpha / 33;
      radius -= radius / 30;
      spread();
    }
  }
}

// Finds the entry of a table that is nearest to a colour. The search begins at the entries with the same green.
class ColourIndex {
 public:
  ColourIndex(const uint8_t* table, int size);
  int search(int blue, int green, int red) const;

 private:
  struct Entry {
    int blue, green, red, index;
  };
  int size_;
  Entry entries_[256];
  int start_[256];  // for each green value, the entry where a search starts
};

ColourIndex::ColourIndex(const uint8_t* table, int size) : size_(size) {
  for (int i = 0; i < size; ++i) entries_[i] = {table[4 * i], table[4 * i + 1], table[4 * i + 2], i};
  int previous = 0, start = 0;
  for (int i = 0; i < size; ++i) {
    std::swap(entries_[i], *std::min_element(entries_ + i, entries_ + size,
                                             [](const Entry& a, const Entry& b) { return a.green < b.green; }));
    const int green = entries_[i].green;
    if (green == previous) continue;
    start_[previous] = (start + i) / 2;
    std::fill(start_ + previous + 1, start_ + green, i);
    previous = green;
    start = i;
  }
  start_[previous] = (start + size - 1) / 2;
  std::fill(start_ + previous + 1, start_ + 256, size - 1);
}

int ColourIndex::search(int blue, int green, int red) const {
  int best = 1000, found = 0;
  // Compares entry i with the best one so far. Returns false if neither entry i nor any entry beyond it can be nearer.
  const auto look = [&](int i) {
    const Entry& entry = entries_[i];
    int distance = std::abs(entry.green - green);
    if (distance >= best) return false;
    distance += std::abs(entry.blue - blue) + std::abs(entry.red - red);
    if (distance < best) best = distance, found = entry.index;
    return true;
  };
  int up = start_[green], down = up - 1;
  while (up < size_ || down >= 0) {
    if (up < size_) up = look(up) ? up + 1 : size_;
    if (down >= 0) down = look(down) ? down - 1 : -1;
  }
  return found;
}

PackedDib expand(const PackedDib& image) {
  const DibView in = image.view();
  PackedDib result = PackedDib::create(in.width, in.height, 24);
  if (!result) return {};
  const DibEdit out = result.edit();
  platform::for_rows(in.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      const uint8_t* from = in.row(y);
      uint8_t* to = out.row(y);
      for (int x = 0; x < in.width; ++x, to += 3) memcpy(to, in.table + 4 * index_at(from, x, in.bits), 3);
    }
  });
  result.set_resolution(image.resolution());
  return result;
}

}  // namespace

Result dib_set_bit_count(PackedDib& image, int bits) {
  const int depth = depth_of(image);
  if (depth == 0 || (bits != 1 && bits != 4 && bits != 8 && bits != 24)) return Result::Failed;
  if (depth == bits) return Result::Unchanged;
  const PackedDib colours = depth == 24 ? image : expand(image);
  if (!colours) return Result::NoMemory;
  if (bits == 24) {
    image = colours;
    return Result::Done;
  }
  const DibView in = colours.view();
  PackedDib result = PackedDib::create(in.width, in.height, bits);
  if (!result) return Result::NoMemory;
  const DibEdit out = result.edit();
  NeuQuant quantiser(out.colours);
  quantiser.learn(in);
  quantiser.write_table(out.table);
  const ColourIndex index(out.table, out.colours);
  platform::for_rows(in.height, [&](int first, int last) {
    std::vector<uint8_t> indexes(static_cast<size_t>(in.width));
    for (int y = first; y < last; ++y) {
      const uint8_t* p = in.row(y);
      for (uint8_t& i : indexes) i = static_cast<uint8_t>(index.search(p[0], p[1], p[2])), p += 3;
      pack_row(indexes.data(), in.width, bits, out.row(y));
    }
  });
  result.set_resolution(image.resolution());
  image = std::move(result);
  return Result::Done;
}
