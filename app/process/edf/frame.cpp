#include "app/process/edf/frame.h"

#include <algorithm>
#include <cstring>

#include "platform/row_function.h"

namespace {

// A mean of the four neighbours with weights of 11 bits. Places outside the image count as its nearest edge.
ROW_FUNCTION void resample_row(const DibView in, const EdfPlace place, int y, uint8_t* out) {
  const double right = in.width - 1, top = in.height - 1;
  const int last_x = std::max(in.width - 2, 0), last_y = std::max(in.height - 2, 0);
  const size_t next = in.width > 1 ? 3 : 0, above = in.height > 1 ? in.stride : 0;
  const double from_x = place.xy * y + place.x0, from_y = place.yy * y + place.y0;
  for (int i = 0; i < in.width; ++i) {
    const double x = std::clamp(place.xx * i + from_x, 0., right), v = std::clamp(place.yx * i + from_y, 0., top);
    const int left = std::min(static_cast<int>(x), last_x), below = std::min(static_cast<int>(v), last_y);
    const int fx = static_cast<int>((x - left) * 2048), fy = static_cast<int>((v - below) * 2048);
    const uint8_t *a = in.rows + static_cast<size_t>(below) * in.stride + 3 * static_cast<size_t>(left), *b = a + above;
    for (size_t c = 0; c < 3; ++c) {
      const int low = a[c] * (2048 - fx) + a[c + next] * fx, high = b[c] * (2048 - fx) + b[c + next] * fx;
      out[3 * i + static_cast<int>(c)] = static_cast<uint8_t>((low * (2048 - fy) + high * fy) >> 22);
    }
  }
}

}  // namespace

EdfFrame::EdfFrame(const EdfGeometry& geometry, PackedDib image, const EdfPlace& place)
    : geometry_(geometry), image_(std::move(image)), view_(image_.view()), place_(place) {}

void EdfFrame::row(int y, uint8_t* bgr) const {
  const int width = view_.width, margin = geometry_.margin, from = edf_reflect(y - margin, view_.height);
  uint8_t* inside = bgr + 3 * margin;
  if (place_ == EdfPlace{})
    memcpy(inside, view_.row(from), 3 * static_cast<size_t>(width));
  else
    resample_row(view_, place_, from, inside);
  const auto mirror = [&](int first, int last) {
    for (int x = first; x < last; ++x) memcpy(inside + 3 * x, inside + 3 * edf_reflect(x, width), 3);
  };
  mirror(-margin, 0);
  mirror(width, geometry_.plane.width - margin);
}
