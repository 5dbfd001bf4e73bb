#include "imaging/bitmap/testing_dib.h"

using namespace testing_dib;

namespace {

TEST(Basic, CopiesRectanglesOfEveryDepth) {
  // The highest bits of a stored byte belong to its first pixel.
  PackedDib bits = PackedDib::create(16, 1, 1), nibbles = PackedDib::create(4, 1, 4);
  bits.edit().rows[0] = 0xA5, bits.edit().rows[1] = 0x3C;
  nibbles.edit().rows[0] = 0x12, nibbles.edit().rows[1] = 0x34;
  EXPECT_EQ(dib_copy_rect(bits, 3, 0, 8, 1).view().rows[0], 0x29);
  EXPECT_EQ(dib_copy_rect(nibbles, 1, 0, 2, 1).view().rows[0], 0x23);

  for (const int depth : {1, 4, 8, 24}) {
    PackedDib image = random_image(13, 7, depth);
    image.set_resolution({100, 200});
    if (depth < 24) set_entry(image, 1, {9, 8, 7});
    // Y counts from the top, so these are the stored rows 2 to 5.
    const PackedDib part = dib_copy_rect(image, 3, 1, 9, 4);
    ASSERT_TRUE(part);
    EXPECT_EQ(part.resolution(), (Point32{100, 200}));
    for (int y = 0; y < 4; ++y)
      for (int x = 0; x < 9; ++x) EXPECT_EQ(colour_of(part, x, y), colour_of(image, x + 3, y + 2)) << depth;
    for (const auto& [x, y, w, h] :
         {std::array{-1, 0, 2, 2}, {0, 0, 14, 1}, {12, 0, 2, 1}, {0, 6, 1, 2}, {0, 0, 0, 1}, {1, 0, 0x7FFFFFFF, 1}})
      EXPECT_FALSE(dib_copy_rect(image, x, y, w, h)) << x << ' ' << y << ' ' << w << ' ' << h;
  }
}

TEST(Basic, FlipsEveryDepth) {
  for (const int depth : {1, 4, 8, 24}) {
    for (const int width : {1, 5, 16, 31}) {
      const PackedDib image = random_image(width, 3, depth);
      PackedDib flipped = image;
      ASSERT_EQ(dib_flip_horizontal(flipped), Result::Done);
      for (int x = 0; x < width; ++x) EXPECT_EQ(colour_of(flipped, x, 1), colour_of(image, width - 1 - x, 1)) << depth;
      ASSERT_EQ(dib_flip_vertical(flipped), Result::Done);
      for (int x = 0; x < width; ++x) EXPECT_EQ(colour_of(flipped, x, 0), colour_of(image, width - 1 - x, 2)) << depth;
      EXPECT_EQ(dib_flip_horizontal(flipped), Result::Done);
      EXPECT_EQ(dib_flip_vertical(flipped), Result::Done);
      EXPECT_EQ(values_of(flipped), values_of(image));
    }
  }
}

TEST(Basic, ColourOperationsAtAllDepths) {
  const Colour before{200, 100, 50};
  struct {
    const char* what;
    Result (*run)(PackedDib&);
    Colour after;
    int bits;  // depth that an image of 24 bits gets
  } const cases[] = {
      {"invert", dib_invert, {55, 155, 205}, 24},
      {"grey", dib_to_gray, {124, 124, 124}, 8},
      {"without green", [](PackedDib& i) { return dib_filter_color(i, kDibGreen); }, {200, 0, 50}, 24},
      {"red alone", [](PackedDib& i) { return dib_extract_channel(i, kDibRed); }, {200, 0, 0}, 8},
      {"green alone", [](PackedDib& i) { return dib_extract_channel(i, kDibGreen); }, {0, 100, 0}, 8},
      {"blue alone", [](PackedDib& i) { return dib_extract_channel(i, kDibBlue); }, {0, 0, 50}, 8},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    PackedDib image = make24(5, 3, [&](int, int) { return before; });
    const PackedDib original = image;
    ASSERT_EQ(c.run(image), Result::Done);
    EXPECT_EQ(image.bits(), c.bits);
    EXPECT_EQ(colour_of(image, 4, 2), c.after);
    EXPECT_EQ(colour_of(original, 4, 2), before);  // a copy that was made before doesn't change

    for (const int depth : {1, 4, 8}) {
      PackedDib indexed = random_image(5, 3, depth);
      set_entry(indexed, 1, before);
      const std::vector<uint8_t> indexes = values_of(indexed);
      ASSERT_EQ(c.run(indexed), Result::Done);
      EXPECT_EQ(values_of(indexed), indexes);  // only the table changes
      EXPECT_EQ(indexed.view().table[4], c.after.b);
      EXPECT_EQ(indexed.view().table[5], c.after.g);
      EXPECT_EQ(indexed.view().table[6], c.after.r);
    }
    PackedDib none, raw = PackedDib::create_raw(4, 4, 8, make_fourcc('G', 'B', 'R', 'G'));
    EXPECT_EQ(c.run(none), Result::Failed);
    EXPECT_EQ(c.run(raw), Result::Failed);
  }
}

TEST(Basic, KnowsGreyTablesAndReplacesThem) {
  PackedDib image = random_image(4, 4, 8);
  std::vector<uint8_t> table(1024, 200);
  EXPECT_EQ(dib_is_color(image), 0);
  EXPECT_EQ(dib_set_palette(image, std::span(table).first(1020)), Result::Failed);
  EXPECT_EQ(dib_set_palette(image, table), Result::Done);
  EXPECT_EQ(image.view().table[3], 0);
  set_entry(image, 255, {1, 1, 2});
  EXPECT_EQ(dib_is_color(image), 1);
  EXPECT_EQ(dib_set_palette(image, table), Result::Failed);
  EXPECT_EQ(dib_is_color(random_image(4, 4, 24)), 1);
  EXPECT_EQ(dib_is_color({}), 0);
}

TEST(Basic, GreysOfATableBecomeLevels) {
  for (const int depth : {1, 4, 8}) {
    PackedDib image = random_image(23, 5, depth);
    image.set_resolution({5, 6});
    ASSERT_EQ(dib_invert(image), Result::Done);
    if (depth == 8) image.set_colours(100);
    PackedDib levels = image;
    ASSERT_EQ(dib_to_levels(levels), Result::Done);
    EXPECT_EQ(levels.bits(), 8);
    EXPECT_EQ(levels.resolution(), (Point32{5, 6}));
    for (int x = 0; x < 23; ++x) {
      EXPECT_EQ(colour_of(levels, x, 3), colour_of(image, x, 3));
      EXPECT_EQ(index_of(levels, x, 3), colour_of(image, x, 3).r);
    }
    EXPECT_EQ(dib_to_levels(levels), Result::Unchanged);

    set_entry(image, 1, {1, 2, 3});
    levels = image;
    ASSERT_EQ(dib_to_levels(levels), Result::Done);
    EXPECT_EQ(levels.bits(), 24);
    for (int x = 0; x < 23; ++x) EXPECT_EQ(colour_of(levels, x, 3), colour_of(image, x, 3));
  }
}

TEST(Basic, HistogramsCountEveryPixelAndChangeNone) {
  for (const int depth : {1, 4, 8, 24}) {
    PackedDib image = random_image(1301, 97, depth);
    if (depth < 24) set_entry(image, 1, {200, 100, 50});
    const std::vector<uint8_t> before = bytes_of(image);
    for (const DibChannel channel : {kDibRed, kDibGreen, kDibBlue, kDibLuminance}) {
      std::array<int32_t, 256> counts, expected{};
      for (int y = 0; y < 97; ++y)
        for (int x = 0; x < 1301; ++x) {
          const Colour c = colour_of(image, x, y);
          const int values[] = {c.r, c.g, c.b, (30 * c.r + 59 * c.g + 11 * c.b) / 100};
          ++expected[static_cast<size_t>(values[channel - 1])];
        }
      ASSERT_EQ(dib_histogram(image, counts, channel), 1);
      EXPECT_EQ(counts, expected) << depth << " bits, channel " << channel;
    }
    EXPECT_EQ(bytes_of(image), before);
  }
}

}  // namespace
