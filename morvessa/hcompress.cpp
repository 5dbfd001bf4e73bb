#include "morvessa/hcompress.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "morvessa/bits.h"
#include "platform/bytes.h"

namespace morvessa {
namespace {

// Returns four bits that tell which quarters of a square are not empty. In the packed data, common combinations take
// only three bits, and rare ones up to six.
unsigned read_code(BitReader& in) {
  unsigned code = in.take(3);
  if (code < 4) return 1u << code;
  code = code << 1 | in.take(1);
  constexpr uint8_t kFour[] = {3, 5, 10, 12, 15};
  if (code < 13) return kFour[code - 8];
  code = code << 1 | in.take(1);
  constexpr uint8_t kFive[] = {6, 7, 9, 11, 13};
  if (code < 31) return kFive[code - 26];
  return in.take(1) ? 14 : 0;
}

// A rectangle of coefficients within the whole image.
struct Quarter {
  int64_t* first;
  size_t pitch;
  int rows, columns;
};

class QuadTree {
 public:
  explicit QuadTree(const Quarter& area) : area_(area) {
    // The lowest level has a code for every 2 x 2 coefficients, with a bit of each. Each further level has a code for
    // every 2 x 2 places of the level below, and the highest level has a single code.
    int rows = area.rows, columns = area.columns;
    do {
      rows = (rows + 1) / 2;
      columns = (columns + 1) / 2;
      sizes_.push_back({rows, columns});
    } while (rows > 1 || columns > 1);
  }

  bool read_plane(BitReader& in, int plane) {
    const unsigned kind = in.take(4);
    const Size lowest = sizes_.front();
    if (kind == 0) {  // only the codes of the lowest level are stored, four bits each
      codes_.resize(lowest.count());
      for (uint8_t& code : codes_) code = static_cast<uint8_t>(in.take(4));
    } else if (kind == 15) {
      codes_.assign(1, static_cast<uint8_t>(read_code(in)));
      for (size_t level = sizes_.size() - 1; level-- > 0 && in.ok();) expand(in, sizes_[level + 1], sizes_[level]);
    } else {
      return false;
    }
    if (!in.ok()) return false;
    each_bit(lowest, area_.rows, area_.columns, [&](int y, int x, int64_t bit) {
      area_.first[area_.pitch * static_cast<size_t>(y) + static_cast<size_t>(x)] |= bit << plane;
    });
    return true;
  }

 private:
  struct Size {
    int rows, columns;
    size_t count() const { return static_cast<size_t>(rows) * static_cast<size_t>(columns); }
  };

  template <class F>
  void each_bit(Size size, int rows, int columns, F f) const {
    for (int y = 0; y < rows; ++y) {
      const uint8_t* codes = &codes_[static_cast<size_t>(y / 2) * static_cast<size_t>(size.columns)];
      for (int x = 0; x < columns; ++x) f(y, x, codes[x / 2] >> (3 - 2 * (y & 1) - (x & 1)) & 1);
    }
  }

  // Reads the codes of the next lower level. Only squares that aren't empty have a code, and the last square's code
  // comes first.
  void expand(BitReader& in, Size from, Size to) {
    next_.resize(to.count());
    each_bit(from, to.rows, to.columns, [&](int y, int x, int64_t bit) {
      next_[static_cast<size_t>(y) * static_cast<size_t>(to.columns) + static_cast<size_t>(x)] =
          static_cast<uint8_t>(bit);
    });
    for (size_t i = next_.size(); i-- > 0;) {
      if (next_[i]) next_[i] = static_cast<uint8_t>(read_code(in));
    }
    codes_.swap(next_);
  }

  Quarter area_;
  std::vector<Size> sizes_;
  std::vector<uint8_t> codes_, next_;
};

// Moves the first half of a line to the even places, and the second half to the odd places.
void interleave(int64_t* line, int count, size_t step, std::vector<int64_t>& room) {
  const int half = (count + 1) / 2;
  for (int i = 0; i < count; ++i)
    room[static_cast<size_t>(i < half ? 2 * i : 2 * (i - half) + 1)] = line[step * static_cast<size_t>(i)];
  for (int i = 0; i < count; ++i) line[step * static_cast<size_t>(i)] = room[static_cast<size_t>(i)];
}

// Rounds to a multiple of `unit`, which is a power of two; halves are rounded away from zero.
int64_t rounded(int64_t value, int64_t unit) {
  const int64_t half = unit >> 1;
  return (value + (value >= 0 ? half : std::max<int64_t>(half - 1, 0))) & -unit;
}

// Does one step of the inverse transform: turns the sum and the three differences of 2 x 2 samples back into these
// samples. If the number of rows or columns is odd, the last square has fewer samples.
//
// When the tile was packed, the sum was rounded to a multiple of 4 * unit, and the differences `down` and `across` to a
// multiple of 2 * unit, with halves away from zero. Only `mixed` is exact. Before the rounding, the four numbers were
// either all even or all odd multiples of `unit`, and their total was a multiple of 4 * unit. From this the function
// finds the exact numbers again.
void invert(int64_t* upper, int64_t* lower, bool right, int step, int shift) {
  const int64_t unit = int64_t{1} << step;
  const int64_t mixed = lower && right ? rounded(lower[1], unit) : 0, odd = mixed & unit;
  int64_t down = lower ? rounded(lower[0], 2 * unit) : 0, across = right ? rounded(upper[1], 2 * unit) : 0;
  down += down >= 0 ? -odd : odd;
  across += across >= 0 ? -odd : odd;
  int64_t sum = upper[0];
  switch (-(down + across + mixed) >> step & 3) {
    case 1:
      sum += unit;
      break;
    case 2:
      sum += sum >= 0 ? -2 * unit : 2 * unit;
      break;
    case 3:
      sum -= unit;
      break;
  }
  upper[0] = (sum - down - across + mixed) >> shift;
  if (right) upper[1] = (sum - down + across - mixed) >> shift;
  if (lower) lower[0] = (sum + down - across - mixed) >> shift;
  if (lower && right) lower[1] = (sum + down + across + mixed) >> shift;
}

void inverse_transform(std::vector<int64_t>& samples, int rows, int columns) {
  const int steps = std::bit_width(static_cast<unsigned>(std::max(rows, columns) - 1));
  const auto pitch = static_cast<size_t>(columns);
  std::vector<int64_t> room(static_cast<size_t>(std::max(rows, columns)));
  samples[0] = rounded(samples[0], int64_t{2} << steps);
  for (int step = steps - 1; step >= 0; --step) {
    const int height = ((rows - 1) >> step) + 1, width = ((columns - 1) >> step) + 1;
    for (int y = 0; y < height; ++y) interleave(&samples[pitch * static_cast<size_t>(y)], width, 1, room);
    for (int x = 0; x < width; ++x) interleave(&samples[static_cast<size_t>(x)], height, pitch, room);
    for (int y = 0; y < height; y += 2) {
      int64_t* upper = &samples[pitch * static_cast<size_t>(y)];
      int64_t* lower = y + 1 < height ? upper + pitch : nullptr;
      for (int x = 0; x < width; x += 2) {
        invert(upper + x, lower ? lower + x : nullptr, x + 1 < width, step, step == 0 ? 2 : 1);
      }
    }
  }
}

}  // namespace

bool unpack_hcompress(std::span<const uint8_t> packed, int rows, int columns, std::span<double> out) {
  platform::ByteReader header(packed, true);
  const uint16_t magic = header.u16();
  const int stored_rows = header.i32(), stored_columns = header.i32(), scale = header.i32();
  const int64_t sum = header.i64();
  const int planes[3] = {header.u8(), header.u8(), header.u8()};
  // The limits keep all sums within 64 bits.
  constexpr int64_t kMostSum = int64_t{1} << 46;
  if (!header.ok() || magic != 0xDD99 || stored_rows != rows || stored_columns != columns ||
      std::min(rows, columns) < 4 || sum > kMostSum || sum < -kMostSum || scale < 0 || scale > 65536 ||
      *std::max_element(planes, planes + 3) > 40) {
    return false;
  }
  std::vector<int64_t> samples(out.size());
  const int upper = (rows + 1) / 2, left = (columns + 1) / 2;
  const auto pitch = static_cast<size_t>(columns);
  int64_t* lower_half = &samples[pitch * static_cast<size_t>(upper)];
  const std::pair<Quarter, int> quarters[] = {{{samples.data(), pitch, upper, left}, planes[0]},
                                              {{samples.data() + left, pitch, upper, columns - left}, planes[1]},
                                              {{lower_half, pitch, rows - upper, left}, planes[1]},
                                              {{lower_half + left, pitch, rows - upper, columns - left}, planes[2]}};
  BitReader in(packed.subspan(header.position()));
  for (const auto& [area, count] : quarters) {
    QuadTree tree(area);
    for (int plane = count - 1; plane >= 0; --plane) {
      if (!tree.read_plane(in, plane)) return false;
    }
  }
  if (in.take(4) != 0) return false;  // the end mark is missing
  in.next_byte();
  for (int64_t& sample : samples) {
    if (sample && in.take(1)) sample = -sample;
  }
  if (!in.ok()) return false;
  samples[0] = sum;
  if (scale > 1) {
    for (int64_t& sample : samples) sample *= scale;
  }
  inverse_transform(samples, rows, columns);
  std::copy(samples.begin(), samples.end(), out.begin());
  return true;
}

}  // namespace morvessa
