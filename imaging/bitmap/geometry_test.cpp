#include <cmath>

#include "imaging/bitmap/testing_dib.h"

using namespace testing_dib;

namespace {

// Returns the colour at (x, y), counted from the top left.
Colour top_left(const PackedDib& image, int x, int y) {
  return colour_of(image, x, image.height() - 1 - y);
}

TEST(Geometry, QuarterTurnsMoveEveryPixel) {
  for (const int depth : {1, 4, 8, 24}) {
    for (const auto& [w, h] : {std::pair{3, 2}, {45, 70}, {1, 9}}) {
      SCOPED_TRACE(std::to_string(depth) + " bits, " + std::to_string(w));
      PackedDib image = random_image(w, h, depth);
      image.set_resolution({10, 20});
      PackedDib right = image, half = image, left = image;
      ASSERT_EQ(dib_rotate(right, 450.005f, kDibBilinear), Result::Done);
      ASSERT_EQ(dib_rotate(half, -180, kDibBilinear), Result::Done);
      ASSERT_EQ(dib_rotate(left, -90, kDibBicubic), Result::Done);
      EXPECT_EQ(right.resolution(), (Point32{20, 10}));
      for (int y = 0; y < h; ++y) {
        for (int x = 0; x < w; ++x) {
          const Colour c = top_left(image, x, y);
          ASSERT_EQ(top_left(right, h - 1 - y, x), c);
          ASSERT_EQ(top_left(half, w - 1 - x, h - 1 - y), c);
          ASSERT_EQ(top_left(left, y, w - 1 - x), c);
        }
      }
    }
  }
}

// Returns the interpolated value at a position of the image, in double precision. The single-precision result of the
// engine may differ by one level.
double reference(const PackedDib& image, double x, double y, bool cubic, int channel) {
  const auto at = [&](int i, int j) {
    const Colour c = colour_of(image, std::clamp(i, 0, image.width() - 1), std::clamp(j, 0, image.height() - 1));
    return channel == 0 ? c.b : channel == 1 ? c.g : c.r;
  };
  const int xi = static_cast<int>(x), yi = static_cast<int>(y);
  const double fx = x - xi, fy = y - yi;
  double sum = 0;
  if (cubic) {
    const auto weight = [](double t) {
      t = std::abs(t);
      return t < 1 ? 1 - 2 * t * t + t * t * t : t < 2 ? 4 - 8 * t + 5 * t * t - t * t * t : 0;
    };
    for (int j = -1; j < 3; ++j)
      for (int i = -1; i < 3; ++i) sum += at(xi + i, yi + j) * weight(fx - i) * weight(fy - j);
  } else {
    const int x0 = std::min(xi, image.width() - 2), y0 = std::min(yi, image.height() - 2);
    sum = at(x0, y0) * (1 - fx) * (1 - fy) + at(x0, y0 + 1) * (1 - fx) * fy + at(x0 + 1, y0) * fx * (1 - fy) +
          at(x0 + 1, y0 + 1) * fx * fy;
  }
  return std::clamp(sum, 0.0, 255.0);
}

TEST(Geometry, RotatesAroundTheCentre) {
  const PackedDib image = random_image(101, 50, 24);
  for (const float angle : {30.0f, -30.0f, 135.0f, 200.0f, 359.0f}) {
    for (const DibInterpolation method : {kDibBilinear, kDibBicubic}) {
      SCOPED_TRACE(std::to_string(angle) + (method ? " cubic" : " linear"));
      PackedDib turned = image;
      ASSERT_EQ(dib_rotate(turned, angle, method), Result::Done);
      const double c = std::cos(angle / 180 * M_PI), s = std::sin(angle / 180 * M_PI);
      const int w = turned.width(), h = turned.height();
      EXPECT_NEAR(w, std::abs(101 * c) + std::abs(50 * s), 1);
      EXPECT_NEAR(h, std::abs(50 * c) + std::abs(101 * s), 1);
      int inside = 0;
      for (int row = 0; row < h; ++row) {
        for (int column = 0; column < w; ++column) {
          const double x = column - w / 2, y = h / 2 - row;
          const double xs = c * x + s * y + 50, ys = 25 - (c * y - s * x);
          const Colour colour = colour_of(turned, column, row);
          const double edge = std::min({xs + 1, 101 - xs, ys + 1, 50 - ys});
          if (edge < -0.001) {
            ASSERT_EQ(colour, (Colour{255, 255, 255})) << column << ' ' << row;
          } else if (edge > 0.001 && std::abs(xs - std::round(xs)) > 0.001 && std::abs(ys - std::round(ys)) > 0.001) {
            ++inside;
            ASSERT_NEAR(colour.g, reference(image, xs, ys, method == kDibBicubic, 1), 1.01) << column << ' ' << row;
            ASSERT_NEAR(colour.r, reference(image, xs, ys, method == kDibBicubic, 2), 1.01) << column << ' ' << row;
          }
        }
      }
      EXPECT_GT(inside, 4500);
    }
  }
  PackedDib same = image;
  for (const float angle : {0.0f, 720.005f, -360.0f})
    EXPECT_EQ(dib_rotate(same, angle, kDibBilinear), Result::Unchanged) << angle;
  for (const float angle : {std::numeric_limits<float>::infinity(), std::nanf("")})
    EXPECT_EQ(dib_rotate(same, angle, kDibBilinear), Result::Failed) << angle;
  EXPECT_TRUE(same.shares_with(image));
  PackedDib wide = make24(100, 50, [](int, int) { return Colour{9, 9, 9}; });
  EXPECT_EQ(dib_rotate(wide, 45, kDibBilinear), Result::Done);
  EXPECT_EQ(wide.width(), 106);
  EXPECT_EQ(wide.height(), 106);
  EXPECT_EQ(colour_of(wide, 53, 53), (Colour{9, 9, 9}));  // an area of one colour keeps that colour
}

TEST(Geometry, ImagesWithTablesKeepTheirColours) {
  for (const int depth : {1, 4, 8}) {
    PackedDib image = make_indexed(40, 30, depth, [](int x, int y) { return (x / 7 + y / 7) % 2; });
    PackedDib turned = image, larger = image;
    ASSERT_EQ(dib_rotate(turned, 20, kDibBilinear), Result::Done);
    EXPECT_EQ(index_of(turned, 0, 0), (1 << depth) - 1);
    EXPECT_EQ(colour_of(turned, turned.width() / 2, turned.height() / 2), colour_of(image, 20, 15));
    ASSERT_EQ(dib_resize(larger, 80, 60, kDibBilinear), Result::Done);
    for (int x = 0; x < 40; ++x) EXPECT_EQ(index_of(larger, 2 * x, 20), index_of(image, x, 10));
  }
  PackedDib lines = make_indexed(64, 48, 8, [](int x, int) { return x % 4 == 1 ? 0 : 255; });
  for (int i = 0; i < 256; ++i) set_entry(lines, i, {i, i, i});
  for (const unsigned height : {12u, 96u}) {
    PackedDib narrow = lines;
    // Each new pixel is the mean of the four columns that it covers, so the thin dark lines aren't lost.
    ASSERT_EQ(dib_resize(narrow, 16, height, kDibBicubic), Result::Done);
    for (int x = 0; x < 16; ++x) EXPECT_EQ(index_of(narrow, x, 5), 191);
  }
  PackedDib dot = make_indexed(20, 20, 8, [](int x, int y) { return x == 10 && y == 10 ? 220 : 20; });
  for (int i = 0; i < 256; ++i) set_entry(dot, i, {i, i, i});
  ASSERT_EQ(dib_resize(dot, 100, 100, kDibBicubic), Result::Done);
  for (const int away : {1, 2, 4}) {  // the enlarged dot must be symmetric
    EXPECT_EQ(index_of(dot, 52 - away, 52), index_of(dot, 52 + away, 52));
    EXPECT_EQ(index_of(dot, 52, 52 - away), index_of(dot, 52, 52 + away));
  }
  // The new corners are white. If the colour table has no white, white is added to it. If the table is full, the
  // corners get the colour that is nearest to white.
  PackedDib few = make_indexed(40, 30, 8, [](int x, int) { return x % 16; });
  for (int i = 0; i < 16; ++i) set_entry(few, i, {i * 17, i * 17, i * 17});
  few.set_colours(16);
  EXPECT_EQ(dib_rotate(few, 20, kDibBicubic), Result::Done);
  EXPECT_EQ(index_of(few, 0, 0), 15);
  for (int i = 0; i < 16; ++i) set_entry(few, i, {i, i * 9, 40});
  EXPECT_EQ(dib_rotate(few, 20, kDibBicubic), Result::Done);
  EXPECT_EQ(colour_of(few, 0, 0), (Colour{255, 255, 255}));
  EXPECT_EQ(few.view().colours, 17);
  PackedDib sorted_otherwise = make_indexed(40, 30, 8, [](int, int) { return 0; });
  set_entry(sorted_otherwise, 7, {255, 255, 254});
  set_entry(sorted_otherwise, 255, {120, 60, 20});
  EXPECT_EQ(dib_rotate(sorted_otherwise, 20, kDibBilinear), Result::Done);
  EXPECT_EQ(index_of(sorted_otherwise, 0, 0), 7);
  for (const auto& [w, h] : {std::pair{1, 1}, {1, 5}, {5, 1}}) {
    for (const DibInterpolation method : {kDibBilinear, kDibBicubic}) {
      PackedDib thin = random_image(w, h, 24), thin8 = random_image(w, h, 8);
      EXPECT_EQ(dib_rotate(thin, 33, method), Result::Done);
      EXPECT_EQ(dib_resize(thin8, 7, 7, method), Result::Done);
    }
  }
}

TEST(Geometry, GrowsByTheChosenMethod) {
  const auto level = [](int x, int) { return x < 4 ? 100 : 200; };
  const PackedDib grey = make_indexed(8, 8, 8, level);
  PackedDib colour = grey;
  ASSERT_EQ(dib_set_bit_count(colour, 24), Result::Done);
  for (const PackedDib& image : {grey, colour}) {
    PackedDib linear = image, cubic = image;
    ASSERT_EQ(dib_resize(linear, 16, 16, kDibBilinear), Result::Done);
    ASSERT_EQ(dib_resize(cubic, 16, 16, kDibBicubic), Result::Done);
    const int expected[] = {100, 125, 175, 200};
    for (int i = 0; i < 4; ++i) EXPECT_EQ(colour_of(linear, 6 + i, 8).r, expected[i]);
    EXPECT_LT(colour_of(cubic, 6, 8).r, 100);  // bicubic interpolation makes the dark side of an edge even darker
  }
}

TEST(Geometry, ResizesAndCrops) {
  PackedDib image = make24(200, 100, [](int x, int y) {
    const int v = 10 + 10 * (x % 2 + y % 2 * 2);
    return Colour{v, v, v};
  });
  image.set_resolution({3780, 3780});
  PackedDib half = image, same = image, huge = image;
  ASSERT_EQ(dib_resize(half, 100, 50, kDibBilinear), Result::Done);
  EXPECT_EQ(colour_of(half, 99, 49), (Colour{25, 25, 25}));
  EXPECT_EQ(half.resolution(), (Point32{1890, 1890}));
  EXPECT_EQ(dib_resize(same, 200, 100, kDibBilinear), Result::Unchanged);
  EXPECT_EQ(dib_resize(huge, 65534, 65534, kDibBilinear), Result::NoMemory);
  EXPECT_EQ(dib_resize(huge, 0, 10, kDibBilinear), Result::Failed);

  PackedDib part = random_image(40, 50, 24);
  const PackedDib whole = part;
  ASSERT_EQ(dib_crop(part, 10, 20, 19, 29), Result::Done);
  EXPECT_EQ(part.width(), 10);
  EXPECT_EQ(part.height(), 10);
  EXPECT_EQ(top_left(part, 0, 0), top_left(whole, 10, 20));
  EXPECT_EQ(top_left(part, 9, 9), top_left(whole, 19, 29));
  PackedDib kept = whole;
  for (const auto& [l, t, r, b] : {std::array{-1, 0, 5, 5}, {0, 0, 40, 5}, {0, 0, 5, 50}, {5, 0, 4, 5}})
    EXPECT_EQ(dib_crop(kept, l, t, r, b), Result::Failed);
}

}  // namespace
