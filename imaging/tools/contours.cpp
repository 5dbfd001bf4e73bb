// Finds the outlines of objects by following their borders, as Suzuki and Abe have described it (1985).
#include "imaging/tools/contours.h"

#include <bit>
#include <cstdint>
#include <cstring>

namespace {

// kLeaving marks a border pixel with ground to its right, once the border between the two has been followed. So no
// border is followed twice.
enum Pixel : uint8_t { kGround, kObject, kBorder, kLeaving };

// The eight directions, counter-clockwise from the east. Rows run downwards.
constexpr int kDx[] = {1, 1, 0, -1, -1, -1, 0, 1}, kDy[] = {0, -1, -1, -1, 0, 1, 1, 1};
constexpr unsigned kEast = 0, kWest = 4;

// Returns a number whose bit i is set if the neighbour in direction i belongs to an object.
unsigned neighbours(const uint8_t* p, ptrdiff_t step) {
  unsigned bits = 0;
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) bits |= unsigned{p[kDy[i] * step + kDx[i]] != kGround} << i;
  return bits;
}

// Follows the border that begins at `start`, whose neighbour in the direction `outside` is ground. Marks the border's
// pixels and collects its corners.
void follow(uint8_t* start, ptrdiff_t step, cv::Point at, unsigned outside, Contour& corners) {
  corners.clear();
  const auto around = static_cast<uint8_t>(neighbours(start, step));
  if (!around) {
    *start = kLeaving;
    corners.push_back(at);
    return;
  }
  // The last pixel of the border is the first neighbour that is found clockwise from `outside`.
  unsigned back =
      (outside - 1 - static_cast<unsigned>(std::countl_zero(std::rotr(around, static_cast<int>(outside))))) % 8;
  const uint8_t* const last = start + kDy[back] * step + kDx[back];
  for (uint8_t* p = start;;) {
    const unsigned twice = neighbours(p, step) * 0x101;
    const unsigned turned = back + 1 + static_cast<unsigned>(std::countr_zero(twice >> (back + 1))), on = turned % 8;
    const bool passed_east = turned > 8;
    *p = passed_east || *p == kLeaving ? kLeaving : kBorder;
    if (on != (back ^ 4)) corners.push_back(at);
    at += {kDx[on], kDy[on]};
    uint8_t* const next = p + kDy[on] * step + kDx[on];
    if (next == start && p == last) return;
    p = next;
    back = on ^ 4;
  }
}

// Returns the first index from x on at which the byte differs from the byte before it. If the row has no such index,
// the result is `end` or higher. The 7 bytes from row[end] on must be readable, too.
int next_change(const uint8_t* row, int x, int end) {
  for (; x < end; x += 8) {
    uint64_t here, before;
    std::memcpy(&here, row + x, 8);
    std::memcpy(&before, row + x - 1, 8);
    if (here != before) return x + std::countr_zero(here ^ before) / 8;
  }
  return end;
}

}  // namespace

void for_each_contour(const cv::Mat& mask, bool with_holes, const std::function<void(const Contour&)>& found) {
  cv::Mat framed(mask.rows + 2, mask.cols + 2 + 8, CV_8U, cv::Scalar(kGround));
  cv::min(mask, int{kObject}, framed(cv::Rect(1, 1, mask.cols, mask.rows)));
  const auto step = static_cast<ptrdiff_t>(framed.step);
  const int end = mask.cols + 2;
  Contour corners;
  for (int y = 0; y < mask.rows; ++y) {
    uint8_t* const row = framed.ptr(y + 1);
    bool enclosed = false;  // whether the pixel at x lies within an outer border
    for (int x = 0; (x = next_change(row, x + 1, end)) < end;) {
      const uint8_t before = row[x - 1];
      if (before == kGround && row[x] == kObject && (with_holes || !enclosed)) {
        follow(row + x, step, {x - 1, y}, kWest, corners);
        found(corners);
      } else if (with_holes && row[x] == kGround && before != kLeaving) {
        follow(row + x - 1, step, {x - 2, y}, kEast, corners);
        found(corners);
      }
      if (row[x] >= kBorder) enclosed = row[x] == kBorder;
    }
  }
}
