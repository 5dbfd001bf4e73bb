#include "imaging/edf/depth.h"

#include <gtest/gtest.h>

#include "imaging/edf/testing_edf.h"

namespace {

constexpr int kWidth = 300, kHeight = 200;

int texture(int x, int y, int c) {
  return static_cast<int>(static_cast<unsigned>(x * 7919 + y * 104729 + c * 31) * 2654435761u >> 24);
}

// Returns a stack in which each image is sharp where `sharp` returns its number, and plain grey elsewhere.
std::vector<PackedDib> stack(int images, const std::function<int(int x, int y)>& sharp) {
  std::vector<PackedDib> made;
  for (int i = 0; i < images; ++i)
    made.push_back(
        paint(kWidth, kHeight, [&](int x, int y, int c) { return sharp(x, y) == i ? texture(x, y, c) : 124; }));
  return made;
}

struct Map {
  EdfGeometry geometry{kWidth, kHeight};
  EdfDepth depth;
  Map(const std::vector<PackedDib>& images, const EdfOptions& options)
      : depth(geometry, static_cast<int>(images.size()), options, [] {}) {
    EdfSelection selection(geometry, EdfDepth::pair_levels(geometry, options));
    EdfPyramid pyramid(geometry);
    for (size_t i = 0; i < images.size(); ++i) {
      pyramid.build(EdfFrame(geometry, images[i]));
      selection.pass(pyramid, static_cast<int>(i));
    }
    depth.find(selection);
  }
  // Returns the least and the greatest depth in a part of the image.
  std::pair<int, int> range(int left, int bottom, int right, int top) const {
    std::pair<int, int> found{1 << 30, -1};
    for (int y = bottom; y < top; ++y)
      for (int x = left; x < right; ++x) {
        const int d = depth.depths(y + geometry.margin)[x + geometry.margin];
        found = {std::min(found.first, d), std::max(found.second, d)};
      }
    return found;
  }
};

TEST(EdfDepth, FindsTheSharpImageAndFillsGaps) {
  // Image 1 is sharp everywhere except in a round gap. In the gap no image shows anything, apart from one pixel, where
  // image 2 is sharp.
  Map map(stack(4, [](int x, int y) { return x == 150 && y == 100                ? 2
                                             : std::hypot(x - 150, y - 100) < 30 ? -1
                                                                                 : 1; }),
          {.islands = 9});
  EXPECT_EQ(map.range(0, 0, kWidth, kHeight), (std::pair{256, 256}));
  map.depth.smooth();
  const auto [least, most] = map.range(0, 0, kWidth, kHeight);
  EXPECT_GE(least, 255);
  EXPECT_LE(most, 256);

  Map halves(stack(3, [](int x, int) { return x < 150 ? 0 : 2; }), {});
  EXPECT_EQ(halves.range(0, 0, 140, kHeight), (std::pair{0, 0}));
  EXPECT_EQ(halves.range(160, 0, kWidth, kHeight), (std::pair{512, 512}));
}

TEST(EdfDepth, FusesAStack) {
  const EdfResult result = fuse(stack(3, [](int x, int) { return x / 100; }),
                                {DepthMap, None, {.lowpass = 400, .highpass = 900, .contrast = 1}});
  ASSERT_EQ(result.code, kEdfDone);
  double off = 0, plain = 0;
  for (int y = 0; y < kHeight; ++y)
    for (int x = 0; x < kWidth; ++x) {
      off += std::abs(pixel(result.image, x, y)[1] - texture(x, y, 1));
      plain += std::abs(124 - texture(x, y, 1));
    }
  EXPECT_LT(off, plain / 4);
}

}  // namespace
