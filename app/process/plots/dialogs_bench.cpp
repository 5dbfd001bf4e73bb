// Measures how long the surface plot takes for one frame while the user turns it with the mouse. Compares an image of
// 20 megapixels with one of 0.3 megapixels.
#include <cmath>
#include <cstdio>
#include <vector>

#include "app/process/plots/relief.h"
#include "platform/testing/timing.h"

namespace {

// Returns the same hills at any size, with a camera's noise.
PackedDib hills(int width, int height) {
  PackedDib image = PackedDib::create(width, height, 24);
  const DibEdit out = image.edit();
  uint32_t seed = 1;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      const double level = 120 + 100 * std::sin(40.0 * x / width) * std::sin(30.0 * y / height);
      for (int c = 0; c < 3; ++c)
        out.row(y)[3 * x + c] = static_cast<uint8_t>(level + ((seed = seed * 1664525 + 1013904223) >> 28));
    }
  }
  return image;
}

double surface_frame_ms(int width, int height) {
  const PackedDib image = hills(width, height);
  const Relief relief(image);
  const std::vector<ColorRef> colours(256, make_color(255, 128, 64));
  const double opening = median_ms(15, [&] { const Relief again(image); });
  const double frame = median_ms(15, [&] { draw_relief(relief, {}, colours, {600, 500}); });
  std::printf("surface %d x %d: heights %.1f ms, frame %.1f ms\n", width, height, opening, frame);
  return frame;
}

}  // namespace

int main() {
  const double small = surface_frame_ms(640, 480), large = surface_frame_ms(5472, 3648);
  std::printf("ratio: surface large/small = %.3f\n", large / small);
}
