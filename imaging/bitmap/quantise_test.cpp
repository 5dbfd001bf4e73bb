#include "imaging/bitmap/testing_dib.h"

using namespace testing_dib;

namespace {

PackedDib pattern() {
  return make24(64, 48, [](int x, int y) { return Colour{x * y % 256, 5 * y % 256, 4 * x % 256}; });
}

std::vector<uint8_t> table_of(const PackedDib& image) {
  std::vector<uint8_t> table;
  for (int i = 0; i < image.view().colours; ++i)
    for (int c = 0; c < 3; ++c) table.push_back(image.view().table[4 * i + c]);
  return table;
}

TEST(Quantise, LearnsTheSameTableAlways) {
  const struct {
    int bits;
    uint32_t table, indexes;
  } cases[] = {{1, 0x2a224dc5, 0xfaeae348}, {4, 0xc15df499, 0x9c17edf6}, {8, 0xc6818ceb, 0xf2d9789e}};
  for (const auto& c : cases) {
    PackedDib image = pattern();
    image.set_resolution({7, 8});
    ASSERT_EQ(dib_set_bit_count(image, c.bits), Result::Done);
    EXPECT_EQ(image.bits(), c.bits);
    EXPECT_EQ(crc32(table_of(image)), c.table) << c.bits;
    EXPECT_EQ(crc32(values_of(image)), c.indexes) << c.bits;
    EXPECT_EQ(image.resolution(), (Point32{7, 8}));
  }
}

TEST(Quantise, ThePaddingOfRowsDoesNotMatter) {
  std::vector<uint8_t> tables[2];
  for (const int padding : {0, 255}) {
    PackedDib image = random_image(15, 200, 24);
    const DibEdit edit = image.edit();
    for (int y = 0; y < edit.height; ++y) std::fill(edit.row(y) + 45, edit.row(y) + 48, padding);
    ASSERT_EQ(dib_set_bit_count(image, 4), Result::Done);
    tables[padding != 0] = table_of(image);
  }
  EXPECT_EQ(tables[0], tables[1]);
}

TEST(Quantise, TakesAllSizesAndDepths) {
  for (const auto& [w, h] : {std::pair{20, 20}, {33, 100}, {1, 1}, {1, 11}, {117, 37}}) {
    PackedDib flat = make24(w, h, [](int, int) { return Colour{10, 200, 90}; });
    ASSERT_EQ(dib_set_bit_count(flat, 8), Result::Done);
    const std::vector<uint8_t> indexes = values_of(flat);
    EXPECT_EQ(indexes, std::vector<uint8_t>(indexes.size(), indexes[0])) << w;
    if (w == 20) {
      EXPECT_EQ(colour_of(flat, 0, 0), (Colour{10, 200, 90}));
    }
  }
  for (const int depth : {1, 4, 8}) {
    PackedDib image = random_image(13, 7, depth);
    set_entry(image, 1, {10, 20, 30});
    PackedDib full = image;
    EXPECT_EQ(dib_set_bit_count(full, depth), Result::Unchanged);
    ASSERT_EQ(dib_set_bit_count(full, 24), Result::Done);
    for (int x = 0; x < 13; ++x) EXPECT_EQ(colour_of(full, x, 6), colour_of(image, x, 6));
    EXPECT_EQ(dib_set_bit_count(full, 24), Result::Unchanged);
    EXPECT_EQ(dib_set_bit_count(full, 16), Result::Failed);
    EXPECT_EQ(dib_set_bit_count(image, depth == 8 ? 4 : 8), Result::Done);
  }
}

}  // namespace
