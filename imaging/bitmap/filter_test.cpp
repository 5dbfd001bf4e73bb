#include <cmath>

#include "imaging/bitmap/testing_dib.h"
#include "platform/cancel.h"

using namespace testing_dib;

namespace {

// A simple and slow filter, whose results the engine must match: each sample whose window lies inside the image gets
// value(x, y, channel).
PackedDib each_inner(const PackedDib& image, int left, int right, int upper, int lower,
                     const std::function<int(int, int, int)>& value) {
  PackedDib result = image;
  const DibEdit edit = result.edit();
  const int channels = edit.bits / 8;
  for (int y = lower; y < edit.height - upper; ++y)
    for (int x = left; x < edit.width - right; ++x)
      for (int c = 0; c < channels; ++c) edit.row(y)[x * channels + c] = static_cast<uint8_t>(value(x, y, c));
  return result;
}
int sample(const PackedDib& image, int x, int y, int c) {
  const DibView view = image.view();
  return view.row(y)[x * view.bits / 8 + c];
}

PackedDib convolved(const PackedDib& image, const DibKernel& kernel, int strength) {
  return each_inner(
      image, kernel.anchor_x, kernel.width - 1 - kernel.anchor_x, kernel.anchor_y, kernel.height - 1 - kernel.anchor_y,
      [&](int x, int y, int c) {
        int64_t sum = 0, total = 0;
        for (size_t i = 0; i < kernel.points.size(); ++i) {
          sum += int64_t{kernel.weights[i]} * sample(image, x + kernel.points[i].x, y + kernel.points[i].y, c);
          total += kernel.weights[i];
        }
        const int64_t old = sample(image, x, y, c);
        const int64_t value = total ? sum / total : sum;
        return static_cast<int>(std::clamp<int64_t>(old + strength * (value - old) / 10 + kernel.bias, 0, 255));
      });
}

TEST(Convolve, AllKernelsAsDefined) {
  std::vector<DibKernel> kernels = dib_builtin_kernels();
  EXPECT_EQ(kernels.size(), 48u);
  EXPECT_EQ(dib_builtin_kernel("sculpt "), &dib_builtin_kernels()[27]);
  EXPECT_EQ(dib_builtin_kernel("sculpt?"), nullptr);
  // The sums of the first of these kernels need more than 16 bits, and those of the second more than 32.
  kernels.push_back({3, 1, 1, 0, 0, {{-1, 0}, {0, 0}, {1, 0}}, {20000, 20001, -39000}, ""});
  kernels.push_back({3, 1, 2, 0, 7, {{-2, 0}, {-1, 0}, {0, 0}}, {2000000000, 2000000000, -1900000000}, ""});
  for (const DibKernel& kernel : kernels) {
    ASSERT_TRUE(dib_kernel_valid(kernel)) << kernel.name;
    for (const int depth : {8, 24}) {
      for (const int strength : {10, 7, 0}) {
        PackedDib image = random_image(37, 23, depth);
        const PackedDib expected = convolved(convolved(image, kernel, strength), kernel, strength);
        ASSERT_EQ(dib_convolve(image, kernel, 2, strength), Result::Done);
        ASSERT_EQ(values_of(image), values_of(expected)) << kernel.name << depth << " bits, strength " << strength;
      }
    }
  }
}

TEST(Convolve, OneBrightPixel) {
  const struct {
    const char* kernel;
    int strength;
    int centre, above, below, left, upper_left, lower_right;
  } cases[] = {
      {"lopass 3x3", 10, 0, 31, 31, 31, 31, 31},  {"lopass 3x3", 5, 128, 15, 15, 15, 15, 15},
      {"gauss 3x3", 10, 63, 31, 31, 31, 15, 15},  {"laplace 3x3", 10, 255, 0, 0, 0, 0, 0},
      {"horzedge 3x3", 10, 0, 255, 0, 0, 255, 0}, {"sculpt ", 10, 128, 128, 128, 128, 255, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.kernel);
    PackedDib image = make_indexed(7, 7, 8, [](int x, int y) { return x == 3 && y == 3 ? 255 : 0; });
    ASSERT_EQ(dib_convolve(image, *dib_builtin_kernel(c.kernel), 1, c.strength), Result::Done);
    EXPECT_EQ(index_of(image, 3, 3), c.centre);
    EXPECT_EQ(index_of(image, 3, 4), c.above);
    EXPECT_EQ(index_of(image, 3, 2), c.below);
    EXPECT_EQ(index_of(image, 2, 3), c.left);
    EXPECT_EQ(index_of(image, 2, 4), c.upper_left);
    EXPECT_EQ(index_of(image, 4, 2), c.lower_right);
  }
}

TEST(Convolve, OwnKernels) {
  // This kernel's anchor is its upper left point, and all weight lies on the lower right one. So each pixel becomes
  // like its lower right neighbour. (y counts from the bottom row upwards.)
  const DibKernel corner{2, 2, 0, 0, 0, {{0, 0}, {1, 0}, {0, -1}, {1, -1}}, {0, 0, 0, 1}, ""};
  PackedDib image = random_image(9, 5, 24);
  const PackedDib before = image;
  ASSERT_EQ(dib_convolve(image, corner, 1, 10), Result::Done);
  EXPECT_EQ(colour_of(image, 3, 3), colour_of(before, 4, 2));
  EXPECT_EQ(colour_of(image, 8, 3), colour_of(before, 8, 3));

  PackedDib pair = make_indexed(2, 1, 8, [](int x, int) { return x ? 0 : 7; });
  ASSERT_EQ(dib_convolve(pair, {2, 1, 0, 0, 10, {{0, 0}, {1, 0}}, {-1, 3}, ""}, 1, 10), Result::Done);
  EXPECT_EQ(index_of(pair, 0, 0), 7);  // -7 / 2 is -3, and the bias adds 10

  const DibKernel broken[] = {
      {3, 3, 3, 0, 0, {{0, 0}}, {1}, ""},
      {3, 3, 1, -1, 0, {{0, 0}}, {1}, ""},
      {3, 3, 1, 1, 0, {{2, 0}}, {1}, ""},
      {3, 3, 1, 1, 0, {{0, INT32_MIN}}, {1}, ""},
      {3, 3, 1, 1, 0, {{0, 0}, {0, 0}}, {1, 1}, ""},
      {3, 3, 1, 1, 0, {{0, 0}}, {}, ""},
      {256, 1, 0, 0, 0, {{0, 0}}, {1}, ""},
      {0, 0, 0, 0, 0, {}, {}, ""},
  };
  for (const DibKernel& kernel : broken) {
    EXPECT_FALSE(dib_kernel_valid(kernel));
    PackedDib kept = before;
    EXPECT_EQ(dib_convolve(kept, kernel, 1, 10), Result::Failed);
  }
  for (const int depth : {1, 4}) {
    PackedDib few = random_image(9, 9, depth);
    EXPECT_EQ(dib_convolve(few, corner, 1, 10), Result::Failed);
  }
}

TEST(Rank, AgainstSorting) {
  for (const int depth : {8, 24})
    for (const int side : {3, 5, 7})
      for (const int rank : {0, 25, 50, 100}) {
        PackedDib image = random_image(37, 23, depth);
        const PackedDib input = image;
        const int reach = side / 2;
        const PackedDib expected = each_inner(input, reach, reach, reach, reach, [&](int x, int y, int c) {
          std::vector<int> window;
          for (int j = -reach; j <= reach; ++j)
            for (int i = -reach; i <= reach; ++i) window.push_back(sample(input, x + i, y + j, c));
          std::sort(window.begin(), window.end());
          return window[static_cast<size_t>(rank * (side * side - 1) / 100)];
        });
        ASSERT_EQ(dib_rank_filter(image, side, 1, rank), Result::Done);
        EXPECT_EQ(values_of(image), values_of(expected)) << depth << " bits, side " << side << ", rank " << rank;
      }
  PackedDib small = random_image(6, 40, 8);
  const std::vector<uint8_t> before = values_of(small);
  EXPECT_EQ(dib_rank_filter(small, 7, 2, 50), Result::Done);
  EXPECT_EQ(values_of(small), before);
  EXPECT_EQ(dib_rank_filter(small, 4, 1, 50), Result::Failed);
  EXPECT_EQ(dib_rank_filter(small, 3, 1, 101), Result::Failed);
}

TEST(Edge, GradientsRepeatAtTheBorders) {
  for (const int depth : {8, 24}) {
    PackedDib sobel = random_image(37, 23, depth), roberts = sobel;
    const PackedDib input = sobel;
    const auto in = [&](int x, int y, int c) { return sample(input, x, y, c); };
    ASSERT_EQ(dib_edge_filter(sobel, DibFilterSize{9}, 3, 0, kEdgeSobel), Result::Done);
    ASSERT_EQ(dib_edge_filter(roberts, DibFilterSize{9}, 3, 0, kEdgeRoberts), Result::Done);
    const auto length = [](int a, int b) { return std::min(255, static_cast<int>(std::sqrt(double(a) * a + b * b))); };
    for (int y = 0; y < 23; ++y) {
      for (int x = 0; x < 37; ++x) {
        for (int c = 0; c < depth / 8; ++c) {
          int i = std::clamp(x, 1, 35), j = std::clamp(y, 1, 21);
          int gx = 0, gy = 0;
          for (int k = -1; k <= 1; ++k) {
            const int weight = k ? 1 : 2;
            gx += weight * (in(i + 1, j + k, c) - in(i - 1, j + k, c));
            gy += weight * (in(i + k, j - 1, c) - in(i + k, j + 1, c));
          }
          ASSERT_EQ(sample(sobel, x, y, c), length(gx, gy)) << x << ' ' << y;
          i = std::min(x, 35), j = std::max(y, 1);
          ASSERT_EQ(sample(roberts, x, y, c),
                    length(in(i, j - 1, c) - in(i + 1, j, c), in(i, j, c) - in(i + 1, j - 1, c)))
              << x << ' ' << y;
        }
      }
    }
  }
  PackedDib small = random_image(2, 2, 8), image = random_image(9, 9, 8);
  EXPECT_EQ(dib_edge_filter(small, kSizeSmall, 1, 10, kEdgeSobel), Result::Unchanged);
  EXPECT_EQ(dib_edge_filter(small, kSizeSmall, 1, 10, kEdgeRoberts), Result::Done);
  EXPECT_EQ(dib_edge_filter(image, kSizeSmall, 1, 10, kEdgeVariance), Result::Unchanged);
  EXPECT_EQ(dib_edge_filter(image, DibFilterSize{3}, 1, 10, kEdgeLaplace), Result::Failed);
  EXPECT_EQ(dib_edge_filter(image, DibFilterSize{3}, 1, 10, kEdgeSculpt), Result::Done);
}

TEST(Equalize, WholeImages) {
  const auto run = [](DibEqualization mapping, const std::function<int(int)>& level) {
    PackedDib image = make_indexed(100, 1, 8, [&](int x, int) { return level(x); });
    EXPECT_EQ(dib_enhance_filter(image, DibFilterSize{9}, 0, 0, 0, 0, kEnhanceEqualization, false, mapping),
              Result::Done);
    return std::array{index_of(image, 0, 0), index_of(image, 50, 0), index_of(image, 99, 0)};
  };
  const auto halves = [](int x) { return x < 50 ? 0 : 255; };
  EXPECT_EQ(run(kEqualizeLinear, halves), (std::array{127, 255, 255}));
  EXPECT_EQ(run(kEqualizeExp, halves), (std::array{220, 255, 255}));
  EXPECT_EQ(run(kEqualizeLog, halves), (std::array{13, 255, 255}));
  EXPECT_EQ(run(kEqualizeBestFit, [](int x) { return x < 2 ? 0 : x < 98 ? 100 : 255; }), (std::array{0, 255, 255}));
  EXPECT_EQ(run(kEqualizeBestFit, [](int x) { return x < 10 ? 49 : x < 96 ? 50 : 51; }), (std::array{0, 255, 255}));

  // The table is made from the luminances, and is then applied to each channel.
  PackedDib colour = make24(4, 1, [](int x, int) { return x < 2 ? Colour{10, 10, 10} : Colour{200, 100, 5}; });
  ASSERT_EQ(dib_equalize(colour, kEqualizeLinear), Result::Done);
  EXPECT_EQ(colour_of(colour, 0, 0), (Colour{127, 127, 127}));
  // The two colours have the luminances 10 and 119. So 200 lies above both, 100 between them and 5 below them.
  EXPECT_EQ(colour_of(colour, 3, 0), (Colour{255, 127, 0}));
}

TEST(Equalize, Tiles) {
  for (const DibEqualization mapping : {kEqualizeLinear, kEqualizeExp, kEqualizeLog}) {
    PackedDib whole = random_image(100, 100, 8), tiled = whole;
    EXPECT_EQ(dib_equalize(whole, mapping), Result::Done);
    // There is room for only one tile, which takes the whole image.
    EXPECT_EQ(dib_equalize_tiles(tiled, mapping, 56), Result::Done);
    EXPECT_EQ(values_of(tiled), values_of(whole));
  }
  // The tiles begin at the top left, and each one is equalized by itself. The tiles of the last column and the last row
  // are larger, since they take the rest of the image.
  for (const int depth : {8, 24}) {
    for (const DibEqualization mapping : {kEqualizeLinear, kEqualizeBestFit}) {
      PackedDib image = random_image(25, 17, depth);
      const PackedDib input = image;
      ASSERT_EQ(dib_equalize_tiles(image, mapping, 8), Result::Done);
      for (const auto& [x, y, w, h] : {std::array{0, 0, 8, 8}, {8, 0, 8, 8}, {16, 8, 9, 9}}) {
        PackedDib tile = dib_copy_rect(input, x, y, w, h);
        EXPECT_EQ(dib_equalize_tiles(tile, mapping, std::min(w, h)), Result::Done);
        EXPECT_EQ(values_of(dib_copy_rect(image, x, y, w, h)), values_of(tile)) << x << ' ' << y;
      }
    }
  }
  // All three colours of a pixel are multiplied by the same factor, and then limited to 255. Black stays black.
  PackedDib colour = make24(2, 2, [](int x, int y) { return x + y == 2 ? Colour{100, 50, 0} : Colour{}; });
  EXPECT_EQ(dib_equalize_tiles(colour, kEqualizeLinear, 2), Result::Done);
  EXPECT_EQ(colour_of(colour, 0, 0), (Colour{}));
  EXPECT_EQ(colour_of(colour, 1, 1), (Colour{255, 215, 0}));  // the luminance is 59.25, so the factor is 255 / 59.25
  PackedDib flat = make_indexed(9, 9, 8, [](int, int) { return 77; });
  EXPECT_EQ(dib_equalize_tiles(flat, kEqualizeBestFit, 3), Result::Done);
  EXPECT_EQ(index_of(flat, 4, 4), 77);
  EXPECT_EQ(dib_equalize_tiles(flat, kEqualizeLinear, 0), Result::Failed);
  // The image is smaller than a tile, so it is treated as a single tile.
  EXPECT_EQ(dib_equalize_tiles(flat, kEqualizeLinear, 10), Result::Done);
  EXPECT_EQ(index_of(flat, 4, 4), 255);
}

TEST(Filters, LeaveTheImageAsItWasWhenCancelled) {
  const Change filters[] = {
      [](PackedDib& image) { return dib_convolve(image, *dib_builtin_kernel("gauss 3x3"), 2, 10); },
      [](PackedDib& image) { return dib_rank_filter(image, 3, 1, 50); },
      [](PackedDib& image) { return dib_open(image, *dib_builtin_kernel("Cross 3x3"), 1); },
      [](PackedDib& image) { return dib_equalize_tiles(image, kEqualizeLinear, 2); },
      [](PackedDib& image) { return dib_thin(image, 50); },
  };
  const std::atomic<bool> cancel{true};
  for (const auto& filter : filters) {
    PackedDib image = random_image(40, 40, 8);
    const auto before = values_of(image);
    const platform::CancelScope scope(&cancel);
    EXPECT_EQ(filter(image), Result::Stopped);
    EXPECT_EQ(values_of(image), before);
  }
}

TEST(Enhance, ChoosesKernelsAndRanks) {
  const char* const kernels[][3] = {{"lopass 3x3", "lopass 5x5", "lopass 7x7"},
                                    {"hipass 3x3", "hipass 5x5", "hipass 7x7"},
                                    {"gauss 3x3", "gauss 5x5", "gauss 7x7"},
                                    {"higauss 5x5", "higauss 7x7", "higauss 9x9"},
                                    {},
                                    {"unsharp 3x3", "unsharp 5x5", "unsharp 7x7"}};
  const PackedDib input = random_image(20, 20, 24);
  for (const DibFilterSize size : {kSizeSmall, kSizeMedium, kSizeLarge}) {
    for (const DibEnhanceFilter filter : {kEnhanceLowPass, kEnhanceHighPass, kEnhanceGauss, kEnhanceHighGauss,
                                          kEnhanceSharpness, kEnhanceMedian, kEnhanceRank}) {
      PackedDib image = input, expected = input;
      if (filter < kEnhanceMedian) {
        EXPECT_EQ(dib_convolve(expected, *dib_builtin_kernel(kernels[filter][size]), 2, 6), Result::Done);
      } else {
        EXPECT_EQ(dib_rank_filter(expected, 3 + 2 * size, 2, filter == kEnhanceMedian ? 50 : 20), Result::Done);
      }
      ASSERT_EQ(dib_enhance_filter(image, size, 2, 6, 56, 20, filter, false, kEqualizeLinear), Result::Done);
      EXPECT_EQ(values_of(image), values_of(expected)) << filter << ' ' << size;
    }
  }
  PackedDib kept = input;
  EXPECT_EQ(dib_enhance_filter(kept, kSizeSmall, 1, 10, 56, 50, kEnhanceFlatten, false, kEqualizeLinear),
            Result::Unchanged);
  EXPECT_EQ(dib_enhance_filter(kept, DibFilterSize{3}, 1, 10, 56, 50, kEnhanceMedian, false, kEqualizeLinear),
            Result::Failed);
  EXPECT_EQ(dib_enhance_filter(kept, kSizeSmall, 1, 10, 56, 50, kEnhanceEqualization, false, DibEqualization{4}),
            Result::Failed);
}

}  // namespace
