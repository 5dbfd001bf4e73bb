#include "ui/shrink.h"

#include <gtest/gtest.h>

#include <cmath>

#include "ui/render.h"

namespace {

struct Zoom {
  int num, den;
};

PackedDib noise(int width, int height, int bits) {
  PackedDib image = PackedDib::create(width, height, bits);
  const DibEdit edit = image.edit();
  uint32_t seed = 5;
  for (size_t i = 0; i < edit.stride * static_cast<size_t>(height); ++i)
    edit.rows[i] = static_cast<uint8_t>((seed = seed * 1664525 + 1013904223) >> 24);
  return image;
}

// Returns the mean of one colour, which `shift` selects, over the area that pixel (x, y) of the shrunk image covers.
// The mean is computed pixel by pixel.
double mean(const QImage& image, Zoom zoom, int x, int y, int shift) {
  const double size = static_cast<double>(zoom.den) / zoom.num;
  double sum = 0, area = 0;
  for (int v = static_cast<int>(y * size); v < (y + 1) * size && v < image.height(); ++v) {
    for (int u = static_cast<int>(x * size); u < (x + 1) * size && u < image.width(); ++u) {
      const double part = (std::min(u + 1.0, (x + 1) * size) - std::max<double>(u, x * size)) *
                          (std::min(v + 1.0, (y + 1) * size) - std::max<double>(v, y * size));
      sum += part * (image.pixel(u, v) >> shift & 255);
      area += part;
    }
  }
  return sum / area;
}

}  // namespace

TEST(Shrink, is_the_mean_of_what_each_pixel_covers) {
  const struct {
    int width, height, bits;
    Zoom zoom;
    QRect part;
  } kCases[] = {
      {101, 67, 24, {1, 3}, {0, 0, 34, 22}},   {101, 67, 24, {99, 100}, {0, 0, 100, 66}},
      {101, 67, 8, {30, 101}, {0, 0, 30, 20}}, {101, 67, 4, {67, 100}, {11, 7, 20, 30}},
      {101, 67, 1, {1, 50}, {0, 0, 2, 1}},     {700, 500, 24, {1, 400}, {0, 0, 2, 1}},
  };
  for (const auto& c : kCases) {
    const PackedDib image = noise(c.width, c.height, c.bits);
    const QImage whole = ui::to_qimage(image);
    QImage small;
    ASSERT_TRUE(ui::shrink(image.view(), c.zoom.num, c.zoom.den, c.part, small));
    ASSERT_EQ(small.size(), c.part.size());
    double worst = 0;
    for (int y = 0; y < small.height(); ++y) {
      for (int x = 0; x < small.width(); ++x) {
        for (const int shift : {0, 8, 16}) {
          const double wanted = mean(whole, c.zoom, x + c.part.left(), y + c.part.top(), shift);
          worst = std::max(worst, std::abs((small.pixel(x, y) >> shift & 255) - wanted));
        }
      }
    }
    EXPECT_LE(worst, 1) << c.zoom.num << ':' << c.zoom.den;
  }
  PackedDib white = PackedDib::create(3000, 900, 24);
  const DibEdit edit = white.edit();
  std::fill_n(edit.rows, edit.stride * 900, uint8_t{255});
  QImage small;
  ASSERT_TRUE(ui::shrink(white.view(), 1, 100, {0, 0, 30, 9}, small));
  EXPECT_EQ(small.pixel(2, 0), 0xFFFFFFFFu);
}
