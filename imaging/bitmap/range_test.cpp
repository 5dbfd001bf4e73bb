#include "imaging/bitmap/testing_dib.h"

using namespace testing_dib;

namespace {

PackedDib greys24(int width, const std::function<int(int)>& level) {
  return make24(width, 2, [&](int x, int) { return Colour{level(x), level(x), level(x)}; });
}

DibCurves identity() {
  DibCurves curves;
  for (auto& curve : curves)
    for (int i = 0; i < 256; ++i) curve[static_cast<size_t>(i)] = i;
  return curves;
}

TEST(Range, CurvesGoThroughTheCommonOneFirst) {
  DibCurves curves = identity();
  PackedDib image = random_image(37, 5, 24);
  const PackedDib original = image;
  EXPECT_EQ(dib_apply_curves(image, curves), Result::Done);
  EXPECT_EQ(values_of(image), values_of(original));

  for (int i = 0; i < 256; ++i) curves[0][static_cast<size_t>(i)] = 0x500 + 255 - i;  // only the low byte counts
  curves[1][155] = 7;  // in red, 100 becomes 155 and then 7
  for (const int depth : {4, 8, 24}) {
    SCOPED_TRACE(depth);
    PackedDib colour = depth == 24 ? make24(1, 1,
                                            [](int, int) {
                                              return Colour{100, 100, 50};
                                            })
                                   : make_indexed(1, 1, depth, [](int, int) { return 1; });
    if (depth < 24) set_entry(colour, 1, {100, 100, 50});
    EXPECT_EQ(dib_apply_curves(colour, curves), Result::Done);
    EXPECT_EQ(colour_of(colour, 0, 0), (Colour{depth == 4 ? 155 : 7, 155, 205}));
  }
  // Only the common curve changes a grey image with a table. It inverts the table's entries, and so takes back what
  // dib_invert has done.
  PackedDib grey = make_indexed(1, 1, 8, [](int, int) { return 100; });
  EXPECT_EQ(dib_invert(grey), Result::Done);
  EXPECT_EQ(dib_apply_curves(grey, curves), Result::Done);
  EXPECT_EQ(colour_of(grey, 0, 0), (Colour{100, 100, 100}));
}

TEST(Range, Stretches) {
  PackedDib image = greys24(256, [](int x) { return x; });
  int low = 50, high = 50;
  ASSERT_EQ(dib_stretch_range(image, low, high), Result::Done);
  EXPECT_EQ(high, 51);
  EXPECT_EQ(colour_of(image, 50, 0).r, 0);
  EXPECT_EQ(colour_of(image, 51, 0).r, 255);

  image = greys24(256, [](int x) { return x; });
  low = 20, high = 220;
  EXPECT_EQ(dib_stretch_range(image, low, high), Result::Done);
  EXPECT_EQ(colour_of(image, 100, 1).g, 80 * 255 / 200);
  image = greys24(256, [](int x) { return x; });
  low = 220, high = 20;  // if the levels are swapped, the range becomes a threshold
  EXPECT_EQ(dib_stretch_range(image, low, high), Result::Done);
  EXPECT_EQ(colour_of(image, 219, 1).g, 0);
  EXPECT_EQ(colour_of(image, 220, 1).g, 255);

  for (PackedDib narrow :
       {greys24(41, [](int x) { return 90 + x; }), make_indexed(41, 2, 8, [](int x, int) { return 90 + x; })}) {
    ASSERT_EQ(dib_auto_range(narrow, low, high), Result::Done);
    EXPECT_EQ(low, 90);
    EXPECT_EQ(high, 129);
  }

  PackedDib flat = greys24(9, [](int) { return 100; });
  const PackedDib before = flat;
  EXPECT_EQ(dib_auto_range(flat, low, high), Result::Unchanged);
  EXPECT_TRUE(flat.shares_with(before));
  EXPECT_EQ(low, 0);
  EXPECT_EQ(high, 255);
}

TEST(Range, Binarizes) {
  for (const int depth : {4, 8, 24}) {
    PackedDib image = depth == 24 ? greys24(17, [](int x) { return x * 15; })
                                  : make_indexed(17, 2, depth, [](int x, int) { return x; });
    for (int i = 0; depth < 24 && i < 16; ++i) set_entry(image, i, {i * 15, i * 15, i * 15});
    image.set_resolution({5, 6});
    ASSERT_EQ(dib_binarize(image, 100), Result::Done);
    ASSERT_EQ(image.bits(), 1);
    EXPECT_EQ(image.resolution(), (Point32{5, 6}));
    for (int x = 0; x < 16; ++x) EXPECT_EQ(colour_of(image, x, 1).g, x * 15 > 100 ? 255 : 0) << depth << ' ' << x;
  }
  for (int v = 0; v < 256; ++v) {  // the threshold is equal to the level of the only grey
    PackedDib on = greys24(1, [v](int) { return v; });
    ASSERT_EQ(dib_binarize(on, v), Result::Done);
    EXPECT_EQ(colour_of(on, 0, 0).r, v > 128 ? 255 : 0) << v;
  }
  // A level that is equal to the threshold becomes white only with a threshold above 128. In images of 1 bit it becomes
  // white with a threshold of 128, too.
  PackedDib grey = greys24(1, [](int) { return 128; }), white = greys24(1, [](int) { return 255; });
  EXPECT_EQ(dib_binarize(grey, 128), Result::Done);
  EXPECT_EQ(dib_binarize(white, 255), Result::Done);
  EXPECT_EQ(colour_of(grey, 0, 0).r, 0);
  EXPECT_EQ(colour_of(white, 0, 0).r, 255);
  PackedDib bits = random_image(9, 3, 1);
  const std::vector<uint8_t> pixels = values_of(bits);
  set_entry(bits, 0, {128, 128, 128});
  set_entry(bits, 1, {127, 127, 127});
  EXPECT_EQ(dib_binarize(bits, 128), Result::Done);
  EXPECT_EQ(values_of(bits), pixels);
  EXPECT_EQ(bits.view().table[0], 255);
  EXPECT_EQ(bits.view().table[4], 0);
}

TEST(Range, MedianThresholdSplitsThePixels) {
  EXPECT_EQ(dib_median_threshold(greys24(100, [](int x) { return x < 50 ? 10 : 200; })), 199);
  EXPECT_EQ(dib_median_threshold(make_indexed(100, 3, 8, [](int x, int) { return x < 50 ? 10 : 200; })), 199);
  EXPECT_EQ(dib_median_threshold(greys24(100, [](int x) { return x; })), 49);
  // For black images the result depends on whether there is a colour table: see the end of dib_median_threshold.
  EXPECT_EQ(dib_median_threshold(greys24(4, [](int) { return 0; })), 1);
  EXPECT_EQ(dib_median_threshold(make_indexed(4, 4, 8, [](int, int) { return 0; })), 0);
  EXPECT_EQ(dib_median_threshold({}), 0);
}

}  // namespace
