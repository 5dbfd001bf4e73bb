#include <bit>
#include <cmath>
#include <vector>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

int level_at(int percent) {
  return std::clamp(percent, 0, 100) * 255 / 100;
}

// --- Distance

constexpr int kFar = 26;  // the results hold ten times the distance in a byte, so greater distances look the same

// Measures how far each bright pixel of a row is from the nearest dark one of that row, by going through the row once
// from each end. The row is treated as if `outside` more bright pixels and then a dark one followed at each end.
void measure_row(const uint8_t* pixels, int width, const ByteTable& bright, int outside, uint8_t* distances) {
  int d = outside;
  for (int x = 0; x < width; ++x) {
    d = bright[pixels[x]] ? d + 1 : 0;
    distances[x] = static_cast<uint8_t>(std::min(d, kFar));
  }
  d = outside;
  for (int x = width - 1; x >= 0; --x) {
    d = distances[x] ? d + 1 : 0;
    distances[x] = static_cast<uint8_t>(std::min<int>(distances[x], d));
  }
}

ROW_FUNCTION void nearer_row(const uint8_t* distances, int width, int rows_away, uint16_t* squares) {
  for (int x = 0; x < width; ++x) {
    const auto square = static_cast<uint16_t>(distances[x] * distances[x] + rows_away * rows_away);
    squares[x] = std::min(squares[x], square);
  }
}

// --- Thinning

// Returns the eight neighbours of a pixel as bits, counterclockwise from the one above it. `up` is the distance in
// bytes from a row to the one above.
unsigned ring(const uint8_t* p, ptrdiff_t up) {
  return static_cast<unsigned>(p[up] | p[up - 1] << 1 | p[-1] << 2 | p[-up - 1] << 3 | p[-up] << 4 | p[-up + 1] << 5 |
                               p[1] << 6 | p[up + 1] << 7);
}
constexpr unsigned kNorth = 1, kWest = 4, kSouth = 16, kEast = 64;

struct RingTable {
  // Whether the neighbours that belong to the object follow each other without a gap on the way around the pixel. False
  // if all eight neighbours belong to the object, or none.
  bool one_piece[256];
  bool border[256];  // whether one_piece is true, and two to six neighbours belong to the object
};
constexpr RingTable kRings = [] {
  RingTable table;
  for (unsigned r = 0; r < 256; ++r) {
    const unsigned starts = r & ~(r << 1 | r >> 7) & 255;
    const int count = std::popcount(r);
    table.one_piece[r] = std::popcount(starts) == 1;
    table.border[r] = table.one_piece[r] && count >= 2 && count <= 6;
  }
  return table;
}();

bool removable(const uint8_t* p, ptrdiff_t up) {
  const unsigned r = ring(p, up);
  if (!kRings.border[r]) return false;
  constexpr unsigned kUpper = kNorth | kEast | kWest, kLeft = kNorth | kSouth | kWest;
  return ((r & kUpper) != kUpper || !kRings.one_piece[ring(p + up, up)]) &&
         ((r & kLeft) != kLeft || !kRings.one_piece[ring(p - 1, up)]);
}

// Removes border pixels from the objects, which are made of pixels with the value 1, until only lines are left. All
// pixels of a sweep are judged before any is removed, so their order does not matter. After the first sweep only pixels
// within two pixels of a removed one can change.
void thin(const DibEdit& mask) {
  const int width = mask.width, height = mask.height;
  const auto up = static_cast<ptrdiff_t>(mask.stride);
  // For each row, `lost` has the columns of the pixels that the last sweep removed, and `next` those that this sweep
  // finds.
  std::vector<std::vector<int>> lost(static_cast<size_t>(height)), next(lost);
  const auto judge = [&](int y, int from, int to, std::vector<int>& found) {
    const uint8_t* row = mask.row(y);
    for (int x = from; x < to; ++x)
      if (row[x] && removable(row + x, up)) found.push_back(x);
  };
  for (bool first_sweep = true; !platform::cancelled(); first_sweep = false) {
    platform::for_rows(height - 4, [&](int first, int last) {
      std::vector<int> near;
      for (int y = first + 2; y < last + 2 && !platform::cancelled(); ++y) {
        std::vector<int>& found = next[static_cast<size_t>(y)];
        found.clear();
        if (first_sweep) {
          judge(y, 2, width - 2, found);
          continue;
        }
        near.clear();
        for (int i = y - 2; i <= y + 2; ++i) {
          const std::vector<int>& row = lost[static_cast<size_t>(i)];
          near.insert(near.end(), row.begin(), row.end());
        }
        std::sort(near.begin(), near.end());
        int judged = 2;
        for (const int x : near) {
          const int to = std::min(x + 3, width - 2);
          judge(y, std::max(judged, x - 2), to, found);
          judged = std::max(judged, to);
        }
      }
    });
    lost.swap(next);
    bool any = false;
    for (int y = 2; y < height - 2; ++y) {
      for (const int x : lost[static_cast<size_t>(y)]) mask.row(y)[x] = 0;
      any |= !lost[static_cast<size_t>(y)].empty();
    }
    if (!any) return;
  }
}

}  // namespace

Result dib_distance_map(PackedDib& image, int threshold) {
  if (depth_of(image) != 8) return Result::Failed;
  const int limit = level_at(threshold), outside = static_cast<int>(std::sqrt(image.width()));
  ByteTable bright;
  for (int i = 0; i < 256; ++i) bright[static_cast<size_t>(i)] = i > limit;
  PackedDib distances = PackedDib::create_like(image, image.width(), image.height());
  PackedDib result = PackedDib::create_like(image, image.width(), image.height());
  if (!distances || !result) return Result::NoMemory;
  const DibView in = image.view();
  const DibEdit across = distances.edit(), out = result.edit();
  platform::for_rows(in.height, [&](int first, int last) {
    for (int y = first; y < last; ++y) measure_row(in.row(y), in.width, bright, outside, across.row(y));
  });
  std::array<uint8_t, kFar * kFar + 1> values;
  for (size_t i = 0; i < values.size(); ++i)
    values[i] = static_cast<uint8_t>(std::min(255, static_cast<int>(std::sqrt(i)) * 10));
  platform::for_rows(in.height, [&](int first, int last) {
    std::vector<uint16_t> squares(static_cast<size_t>(in.width));
    for (int y = first; y < last; ++y) {
      std::fill(squares.begin(), squares.end(), static_cast<uint16_t>(kFar * kFar));
      for (int i = std::max(0, y - kFar + 1); i < std::min(in.height, y + kFar); ++i)
        nearer_row(across.row(i), in.width, i - y, squares.data());
      uint8_t* to = out.row(y);
      for (const uint16_t square : squares) *to++ = values[square];
    }
  });
  image = std::move(result);
  return Result::Done;
}

Result dib_thin(PackedDib& image, int threshold) {
  if (depth_of(image) != 8) return Result::Failed;
  const int limit = 255 - level_at(threshold);  // here the threshold counts down from the highest level
  ByteTable object, result{0, 255};
  for (int i = 0; i < 256; ++i) object[static_cast<size_t>(i)] = i >= limit;
  PackedDib mask = image;
  if (const Result marked = map_bytes(mask, object); marked != Result::Done) return marked;
  if (mask.width() > 4 && mask.height() > 4) thin(mask.edit());
  if (platform::cancelled()) return Result::Stopped;
  const Result drawn = map_bytes(mask, result);
  if (drawn == Result::Done) image = std::move(mask);
  return drawn;
}
