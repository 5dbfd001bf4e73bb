// Rectangles of a camera frame. Raw row 0 is the bottom row of the picture, so there are two ways to count rows. Each
// way has a type of its own, and the functions below convert between them.
#pragma once
#include <cstdint>

// A rectangle whose rows count from the top of the picture; right and bottom lie just outside.
struct PictureRect {
  int32_t left = 0, top = 0, right = 0, bottom = 0;
  int32_t width() const { return right - left; }
  int32_t height() const { return bottom - top; }
  bool empty() const { return right <= left || bottom <= top; }
  bool operator==(const PictureRect&) const = default;
};

// A rectangle whose rows are counted in the order in which the camera sends them: top is the first raw row, which is
// the lowest of the picture.
struct RawRect {
  int32_t left = 0, top = 0, right = 0, bottom = 0;
  int32_t width() const { return right - left; }
  int32_t height() const { return bottom - top; }
  bool empty() const { return right <= left || bottom <= top; }
  bool operator==(const RawRect&) const = default;
};

// These functions convert between the two ways of counting rows. frame_height is the height of the frame in which the
// rectangle lies.
constexpr PictureRect to_picture(RawRect r, int32_t frame_height) {
  return {r.left, frame_height - r.bottom, r.right, frame_height - r.top};
}
constexpr RawRect to_raw(PictureRect r, int32_t frame_height) {
  return {r.left, frame_height - r.bottom, r.right, frame_height - r.top};
}
