#include "imaging/bitmap/hls_color.h"
#include "imaging/bitmap/testing_dib.h"

using namespace testing_dib;

namespace {

PackedDib one_pixel(Colour c) {
  return make24(1, 1, [&](int, int) { return c; });
}

TEST(Tone, TablesOfAllGreys) {
  const struct {
    const char* what;
    Change run;
    int sum;  // sum of the 256 new levels
  } cases[] = {
      {"brightness 85", [](PackedDib& i) { return dib_brightness(i, 85); }, 43435},
      {"brightness -51", [](PackedDib& i) { return dib_brightness(i, -51); }, 26214},
      {"brightness 150", [](PackedDib& i) { return dib_brightness(i, 150); }, 51705},
      {"contrast 150", [](PackedDib& i) { return dib_contrast(i, 150); }, 32593},
      {"contrast -150", [](PackedDib& i) { return dib_contrast(i, -150); }, 32715},
      {"contrast 37", [](PackedDib& i) { return dib_contrast(i, 37); }, 32624},
      {"gamma 0.5", [](PackedDib& i) { return dib_gamma(i, 0.5); }, 43470},
      {"gamma 2.2", [](PackedDib& i) { return dib_gamma(i, 2.2); }, 20443},
      {"gamma 0", [](PackedDib& i) { return dib_gamma(i, 0); }, 65280},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    PackedDib image = make24(256, 1, [](int x, int) { return Colour{x, x, x}; });
    ASSERT_EQ(c.run(image), Result::Done);
    int sum = 0;
    for (int x = 0; x < 256; ++x) sum += colour_of(image, x, 0).g;
    EXPECT_EQ(sum, c.sum);
    PackedDib indexed = make_indexed(256, 1, 8, [](int x, int) { return x; });
    ASSERT_EQ(c.run(indexed), Result::Done);
    for (int x = 0; x < 256; ++x) {
      EXPECT_EQ(index_of(indexed, x, 0), x);
      EXPECT_EQ(colour_of(indexed, x, 0), colour_of(image, x, 0));
    }
  }
  PackedDib image = one_pixel({1, 2, 3});
  for (const Result result :
       {dib_brightness(image, 0), dib_contrast(image, 0), dib_gamma(image, 1), dib_adjust_hms(image, 0, 0, 0)})
    EXPECT_EQ(result, Result::Unchanged);
  for (const int amount : {INT32_MIN, -255, 255, INT32_MAX}) {
    EXPECT_EQ(dib_brightness(image, amount), Result::Done);
    EXPECT_EQ(dib_contrast(image, amount), Result::Done);
  }
}

TEST(Tone, ColourModels) {
  const struct {
    DibColorModel model;
    std::array<double, 3> amounts;
    Colour before, after;
  } cases[] = {
      {kDibRgb, {10.9, -10.9, 300}, {200, 100, 50}, {210, 90, 255}},
      {kDibCmyk, {30, 0, -20}, {20, 100, 50}, {0, 100, 70}},
      {kDibHsi, {30, 0, 0}, {200, 100, 50}, {161, 139, 50}},
      {kDibHsi, {30, 0, 0}, {10, 200, 90}, {10, 152, 138}},
      {kDibHsi, {0, -100, 0}, {200, 100, 50}, {117, 117, 117}},
      {kDibHls, {-60, 0, 0}, {200, 100, 50}, {200, 50, 150}},
      {kDibHls, {-60, 0, 0}, {30, 60, 220}, {30, 220, 190}},
      {kDibHls, {0, 20, -50}, {200, 100, 50}, {181, 139, 118}},
      // Greys stay grey, unless the hue is shifted.
      {kDibHls, {0, 0, 50}, {128, 128, 128}, {128, 128, 128}},
      {kDibHsi, {0, 50, 0}, {255, 255, 255}, {255, 255, 255}},
      {kDibHsi, {0, 50, 0}, {0, 0, 0}, {0, 0, 0}},
  };
  for (const auto& c : cases) {
    PackedDib image = one_pixel(c.before);
    ASSERT_EQ(dib_adjust_color(image, c.model, c.amounts[0], c.amounts[1], c.amounts[2]), Result::Done);
    EXPECT_EQ(colour_of(image, 0, 0), c.after) << "model " << c.model << " of " << c.before;
  }
  PackedDib tinted = one_pixel({128, 128, 128});
  EXPECT_EQ(dib_adjust_color(tinted, kDibHls, 61, 0, 50), Result::Done);
  EXPECT_EQ(colour_of(tinted, 0, 0), (Colour{192, 192, 65}));
  EXPECT_EQ(dib_adjust_color(tinted, kDibHsi, std::numeric_limits<double>::quiet_NaN(), 0, 0), Result::Failed);
}

TEST(Tone, LargePicturesChangeAsTheirPartsDo) {
  for (const int colours : {1, 5000, 1 << 24}) {  // in an image of few colours each colour is worked out only once
    SCOPED_TRACE(colours);
    const PackedDib before = make24(1501, 701, [&](int x, int y) {
      const int v =
          static_cast<int>((static_cast<unsigned>(x + 1501 * y) * 2654435761u >> 8) % static_cast<unsigned>(colours));
      return Colour{v & 255, v >> 8 & 255, v >> 16};
    });
    for (const DibColorModel model : {kDibHsi, kDibHls}) {
      PackedDib whole = before;
      ASSERT_EQ(dib_adjust_color(whole, model, 30, 20, -10), Result::Done);
      for (const int y : {0, 350}) {
        PackedDib part = dib_copy_rect(before, 0, y, 1501, 351);
        ASSERT_EQ(dib_adjust_color(part, model, 30, 20, -10), Result::Done);
        EXPECT_TRUE(values_of(dib_copy_rect(whole, 0, y, 1501, 351)) == values_of(part));
      }
    }
  }
}

TEST(Tone, ShiftsHighlightsMidtonesAndShadows) {
  const struct {
    Colour before, after;
  } cases[] = {{{200, 180, 150}, {220, 200, 170}}, {{100, 100, 100}, {105, 105, 105}}, {{50, 60, 70}, {20, 30, 40}}};
  for (const auto& c : cases) {
    PackedDib image = one_pixel(c.before);
    ASSERT_EQ(dib_adjust_hms(image, 20, 5, -30), Result::Done);
    EXPECT_EQ(colour_of(image, 0, 0), c.after);
  }
}

TEST(Tone, AutomaticStretches) {
  PackedDib image = make24(100, 2, [](int x, int) { return Colour{x < 50 ? 20 : 230, 100, x}; });
  EXPECT_EQ(dib_auto_level(image, 0.005, 0.995), Result::Done);
  EXPECT_EQ(colour_of(image, 0, 0).r, 0);
  EXPECT_EQ(colour_of(image, 99, 0).r, 255);
  EXPECT_EQ(colour_of(image, 99, 0).g, 100);  // green has only one level, so it stays as it is

  // Levels count only if pixels have them, and not if they are only in the table.
  PackedDib narrow = make_indexed(41, 2, 8, [](int x, int) { return 90 + x; });
  EXPECT_EQ(dib_auto_level(narrow, 0.005, 0.995), Result::Done);
  EXPECT_EQ(colour_of(narrow, 0, 0).r, 0);
  EXPECT_EQ(colour_of(narrow, 40, 0).r, 255);

  // With the bounds 0 and 1, no sample is clipped.
  PackedDib whole = make24(100, 2, [](int x, int) { return Colour{50 + x, 50 + x, 50 + x}; });
  EXPECT_EQ(dib_auto_level(whole, 0, 1), Result::Done);
  EXPECT_EQ(colour_of(whole, 0, 0).r, 0);
  EXPECT_EQ(colour_of(whole, 99, 0).r, 255);

  PackedDib flat = make24(10, 10, [](int x, int) { return Colour{100 + x / 5, 100 + x / 5, 100 + x / 5}; });
  const PackedDib before = flat;
  EXPECT_EQ(dib_auto_contrast(flat, 0.005, 0.995), Result::Unchanged);
  EXPECT_TRUE(flat.shares_with(before));

  // All three channels are stretched alike, in pictures with 24 bits as well as in those with a colour table.
  const auto level = [](int x) { return 50 + x; };
  PackedDib colour = make24(100, 3, [&](int x, int) { return Colour{level(x), 60, 70}; });
  EXPECT_EQ(dib_auto_contrast(colour, 0.005, 0.995), Result::Done);
  EXPECT_EQ(colour_of(colour, 50, 0), (Colour{50 * 255 / 98, 10 * 255 / 98, 20 * 255 / 98}));
  for (const int depth : {4, 8}) {  // only 8 colours of the table are in use; the others must not count
    PackedDib indexed = make_indexed(33, 3, depth, [](int x, int) { return x % 8; });
    for (int i = 0; i < 8; ++i) set_entry(indexed, i, {40 + 9 * i, 60, 50 + 5 * i});
    PackedDib pixels = indexed;
    ASSERT_EQ(dib_set_bit_count(pixels, 24), Result::Done);
    EXPECT_EQ(dib_auto_contrast(indexed, 0.005, 0.995), Result::Done);
    EXPECT_EQ(dib_auto_contrast(pixels, 0.005, 0.995), Result::Done);
    for (int x = 0; x < 8; ++x) EXPECT_EQ(colour_of(indexed, x, 0), colour_of(pixels, x, 0));
  }
}

TEST(Tone, AShortTableCountsItsOwnEntriesOnly) {
  PackedDib image = make_indexed(32, 4, 8, [](int x, int) { return x; });
  for (int i = 0; i < 32; ++i) set_entry(image, i, {30 + 5 * i, 30 + 5 * i, 30 + 5 * i});
  image.set_colours(32);
  PackedDib levelled = dib_copy_rect(image, 0, 0, 32, 2), contrasted = image;
  ASSERT_EQ(dib_auto_level(levelled, 0.005, 0.995), Result::Done);
  EXPECT_EQ(colour_of(levelled, 0, 0).r, 0);
  EXPECT_EQ(dib_palette_size(levelled), 4 * 32);
  ASSERT_EQ(dib_auto_contrast(contrasted, 0.005, 0.995), Result::Done);
  EXPECT_EQ(index_of(contrasted, 0, 0), 0);
  int low = 0, high = 0;
  ASSERT_EQ(dib_auto_range(image, low, high), Result::Done);
  EXPECT_EQ(low, 30);
}

TEST(Tone, HlsColorsComeBack) {
  const HlsColor red(make_color(255, 0, 0));
  EXPECT_EQ(red.hue(), 360);
  EXPECT_EQ(red.saturation(), 1);
  EXPECT_EQ(red.lightness(), 0.5f);
  for (unsigned grey = 0; grey < 256; ++grey) {
    const HlsColor from(make_color(grey, grey, grey));
    EXPECT_EQ(HlsColor(from.hue(), from.lightness(), from.saturation()).rgb(), make_color(grey, grey, grey));
  }
  for (const ColorRef colour : {make_color(255, 0, 0), make_color(0, 255, 0), make_color(0, 0, 255),
                                make_color(255, 255, 0), make_color(200, 100, 50), make_color(30, 60, 220)}) {
    const HlsColor from(colour);
    const ColorRef back = HlsColor(from.hue(), from.lightness(), from.saturation()).rgb();
    EXPECT_NEAR(red_of(back), red_of(colour), 1);
    EXPECT_NEAR(green_of(back), green_of(colour), 1);
    EXPECT_NEAR(blue_of(back), blue_of(colour), 1);
  }
}

}  // namespace
