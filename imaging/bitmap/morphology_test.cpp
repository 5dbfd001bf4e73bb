#include <cmath>
#include <numeric>

#include "imaging/bitmap/testing_dib.h"

using namespace testing_dib;

namespace {

// Erodes or dilates in a simple and slow way, whose results the engine must match: each sample becomes the smallest or
// largest one under the element. Points of the element outside the image don't count.
PackedDib plain(const PackedDib& image, const DibKernel& element, bool dilate) {
  PackedDib result = image;
  const DibEdit out = result.edit();
  const DibView in = image.view();
  const int channels = in.bits / 8;
  for (int y = 0; y < in.height; ++y)
    for (int x = 0; x < in.width; ++x)
      for (int c = 0; c < channels; ++c) {
        int best = dilate ? 0 : 255;
        for (const Point32 p : element.points) {
          if (x + p.x < 0 || x + p.x >= in.width || y + p.y < 0 || y + p.y >= in.height) continue;
          const int value = in.row(y + p.y)[(x + p.x) * channels + c];
          best = dilate ? std::max(best, value) : std::min(best, value);
        }
        if (best != (dilate ? 0 : 255)) out.row(y)[x * channels + c] = static_cast<uint8_t>(best);
      }
  return result;
}

TEST(Morphology, AsDefinedForAllElements) {
  std::vector<DibKernel> elements;
  for (const char* name :
       {"Square 2x2", "Row 3x1", "Column 1x3", "Cross 3x3", "Circle 5x5", "Circle 7x7", "Circle 11x11", "Ring 7x7"})
    elements.push_back(*dib_builtin_kernel(name));
  elements.push_back({9, 2, 8, 0, 0, {{-8, 0}, {-5, 0}, {-4, -1}, {-3, -1}}, {0, 0, 0, 0}, "all to one side"});
  for (const DibKernel& element : elements) {
    for (const int depth : {8, 24}) {
      for (const auto& [w, h] : {std::pair{37, 23}, {3, 2}, {801, 40}}) {
        SCOPED_TRACE(element.name + ", " + std::to_string(depth) + " bits, width " + std::to_string(w));
        const PackedDib input = random_image(w, h, depth);
        PackedDib eroded = input, dilated = input, opened = input, closed = input;
        ASSERT_EQ(dib_erode(eroded, element, 1), Result::Done);
        ASSERT_EQ(dib_dilate(dilated, element, 2), Result::Done);
        ASSERT_EQ(values_of(eroded), values_of(plain(input, element, false)));
        ASSERT_EQ(values_of(dilated), values_of(plain(plain(input, element, true), element, true)));
        EXPECT_EQ(dib_open(opened, element, 1), Result::Done);
        EXPECT_EQ(dib_close(closed, element, 1), Result::Done);
        ASSERT_EQ(values_of(opened), values_of(plain(plain(input, element, false), element, true)));
        ASSERT_EQ(values_of(closed), values_of(plain(plain(input, element, true), element, false)));
      }
    }
  }
}

TEST(Morphology, ShapesOfSmallElements) {
  PackedDib red = make24(7, 7, [](int x, int y) { return Colour{x == 3 && y == 3 ? 255 : 0, 0, 0}; });
  ASSERT_EQ(dib_morphology_filter(red, 1, 10, kShapeSquare2, kSizeSmall, kMorphDilate, 50), Result::Done);
  for (int y = 0; y < 7; ++y)  // the red pixel has spread upwards (where y grows), to the left and to the upper left
    for (int x = 0; x < 7; ++x) EXPECT_EQ(colour_of(red, x, y).r, (x == 3 || x == 2) && (y == 3 || y == 4) ? 255 : 0);

  PackedDib ring = make_indexed(7, 7, 8, [](int x, int y) { return x == 3 && y == 3 ? 200 : 0; });
  EXPECT_EQ(dib_dilate(ring, *dib_builtin_kernel("Ring 3x3"), 1), Result::Done);
  for (int y = 0; y < 7; ++y)
    for (int x = 0; x < 7; ++x) EXPECT_EQ(index_of(ring, x, y), std::abs(x - 3) < 2 && std::abs(y - 3) < 2 ? 200 : 0);

  PackedDib step = make_indexed(9, 5, 8, [](int x, int) { return x < 4 ? 30 : 100; });
  ASSERT_EQ(dib_morphology_filter(step, 1, 10, kShapeSquare2, kSizeSmall, kMorphGradient, 50), Result::Done);
  for (int x = 0; x < 9; ++x) EXPECT_EQ(index_of(step, x, 2), x == 3 || x == 4 ? 70 : 0);
}

TEST(Morphology, RefusesWhatItCannotDo) {
  PackedDib image = random_image(9, 9, 8), colour = random_image(9, 9, 24);
  const std::vector<uint8_t> before = values_of(image);
  EXPECT_EQ(dib_morphology_filter(image, 1, 10, DibShape{7}, kSizeSmall, kMorphErode, 50), Result::Failed);
  EXPECT_EQ(dib_morphology_filter(image, 1, 10, kShapeSquare2, DibFilterSize{3}, kMorphTopHat, 50), Result::Failed);
  EXPECT_EQ(dib_morphology_filter(image, 1, 10, kShapeSquare2, kSizeSmall, kMorphWatershed, 50), Result::Unchanged);
  EXPECT_EQ(values_of(image), before);
  for (const DibMorphologyFilter filter : {kMorphGradient, kMorphDistance, kMorphThinning})
    EXPECT_EQ(dib_morphology_filter(colour, 1, 10, kShapeSquare2, kSizeSmall, filter, 50), Result::Failed);
  EXPECT_EQ(dib_morphology_filter(colour, 1, 10, kShapeSquare2, kSizeLarge, kMorphWell, 50), Result::Done);
}

TEST(Binary, ThresholdOfTheRange) {
  PackedDib image = make_indexed(256, 1, 8, [](int x, int) { return x; });
  ASSERT_EQ(dib_distance_map(image, 50), Result::Done);
  for (int x = 0; x < 256; ++x) EXPECT_EQ(index_of(image, x, 0) != 0, x >= 128);
  PackedDib colour = random_image(4, 4, 24);
  EXPECT_EQ(dib_distance_map(colour, 50), Result::Failed);
}

TEST(Binary, Distances) {
  const auto run = [](PackedDib image) {
    EXPECT_EQ(dib_distance_map(image, 50), Result::Done);
    return values_of(image);
  };
  EXPECT_EQ(run(make_indexed(16, 1, 8, [](int, int) { return 255; })),
            (std::vector<uint8_t>{50, 60, 70, 80, 90, 100, 110, 120, 120, 110, 100, 90, 80, 70, 60, 50}));
  const std::vector<uint8_t> half = run(make_indexed(100, 3, 8, [](int x, int) { return x < 50 ? 255 : 0; }));
  EXPECT_EQ(half[0], 110);
  EXPECT_EQ(half[49], 10);
  EXPECT_EQ(half[50], 0);
  const auto disc = [](int x, int y) { return (x - 30) * (x - 30) + (y - 30) * (y - 30) <= 400; };
  const std::vector<uint8_t> map = run(make_indexed(61, 61, 8, [&](int x, int y) { return disc(x, y) ? 255 : 0; }));
  EXPECT_EQ(map[30 * 61 + 30], 200);
  EXPECT_EQ(crc32(map), 0x96586e00u);

  // In the middle of this image, ten times the distance to the nearest dark pixel doesn't fit into a byte.
  const PackedDib random = make_indexed(90, 80, 8, [](int x, int y) { return (x * 7 + y * 13) % 1999 == 0 ? 0 : 255; });
  const std::vector<uint8_t> found = run(random);
  for (int y = 0; y < 80; y += 7) {
    for (int x = 0; x < 90; x += 5) {
      double nearest = 1e9;
      for (int j = 0; j < 80; ++j) {
        // The engine assumes nine more bright pixels beyond the left and the right edge, and then a dark one. This is
        // the distance to the nearer of these dark pixels.
        nearest = std::min(nearest, std::hypot(std::min(x, 89 - x) + 1 + 9, y - j));
        for (int i = 0; i < 90; ++i)
          if (index_of(random, i, j) == 0) nearest = std::min(nearest, std::hypot(x - i, y - j));
      }
      ASSERT_EQ(found[static_cast<size_t>(y * 90 + x)], std::min(255, static_cast<int>(nearest) * 10)) << x << ' ' << y;
    }
  }
}

// Thins in a simple and slow way, whose results the engine must match: each sweep goes over the whole image.
std::vector<uint8_t> thinned(int width, int height, std::vector<uint8_t> object) {
  for (bool any = true; any;) {
    any = false;
    const std::vector<uint8_t> old = object;
    for (int y = 2; y < height - 2; ++y)
      for (int x = 2; x < width - 2; ++x) {
        const auto b = [&](int dx, int dy) -> int { return old[static_cast<size_t>((y + dy) * width + x + dx)]; };
        if (!b(0, 0)) continue;
        const auto starts = [](const std::array<int, 8>& ring) {
          int n = 0;
          for (size_t i = 0; i < 8; ++i) n += !ring[i] && ring[(i + 1) % 8];
          return n;
        };
        const std::array p{b(0, 1), b(-1, 1), b(-1, 0), b(-1, -1), b(0, -1), b(1, -1), b(1, 0), b(1, 1)};
        const int count = std::accumulate(p.begin(), p.end(), 0);
        const int a2 = starts({b(0, 2), b(-1, 2), b(-1, 1), b(-1, 0), 1, b(1, 0), b(1, 1), b(1, 2)});
        const int a8 = starts({b(-1, 1), b(-2, 1), b(-2, 0), b(-2, -1), b(-1, -1), b(0, -1), 1, b(0, 1)});
        if (count >= 2 && count <= 6 && starts(p) == 1 && (!(b(0, 1) && b(1, 0) && b(-1, 0)) || a2 != 1) &&
            (!(b(0, 1) && b(0, -1) && b(-1, 0)) || a8 != 1))
          object[static_cast<size_t>(y * width + x)] = 0, any = true;
      }
  }
  for (uint8_t& v : object) v = v ? 255 : 0;
  return object;
}

TEST(Binary, ThinsToLines) {
  PackedDib box =
      make_indexed(40, 30, 8, [](int x, int y) { return x >= 10 && x < 30 && y >= 10 && y < 20 ? 200 : 0; });
  ASSERT_EQ(dib_thin(box, 50), Result::Done);
  for (int y = 0; y < 30; ++y)
    for (int x = 0; x < 40; ++x)
      ASSERT_EQ(index_of(box, x, y), y == 14 && x >= 15 && x < 25 ? 255 : 0) << x << ' ' << y;

  for (const int holes : {3, 11, 60, 400}) {  // one pixel in `holes` pixels is a hole
    const PackedDib noise = random_image(67, 53, 8, static_cast<unsigned>(holes));
    std::vector<uint8_t> object = values_of(noise);
    std::mt19937 random(5);
    for (uint8_t& v : object) v = random() % static_cast<unsigned>(holes) != 0;
    PackedDib image =
        make_indexed(67, 53, 8, [&](int x, int y) { return object[static_cast<size_t>(y * 67 + x)] ? 255 : 0; });
    ASSERT_EQ(dib_thin(image, 50), Result::Done);
    EXPECT_EQ(values_of(image), thinned(67, 53, object)) << holes;
  }
  for (const auto& [w, h] : {std::pair{12, 12}, {4, 9}, {1, 1}}) {
    PackedDib full = make_indexed(w, h, 8, [](int, int) { return 255; });
    EXPECT_EQ(dib_thin(full, 100), Result::Done);
    EXPECT_EQ(values_of(full), std::vector<uint8_t>(static_cast<size_t>(w * h), 255));
  }
}

}  // namespace
