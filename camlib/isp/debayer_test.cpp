#include <gtest/gtest.h>

#include "camlib/isp/isp.h"

namespace {

constexpr uint32_t fourcc(const char (&text)[5]) {
  return make_fourcc(text[0], text[1], text[2], text[3]);
}

TEST(Debayer, Formats) {
  std::vector<uint8_t> raw(8 * 8);
  for (int y = 0; y < 8; ++y) {
    for (int x = 0; x < 8; ++x) {  // fills `raw` with Bayer phase 0: red is 200, green 100 and blue 40
      const uint8_t c = bayer_colour_table[static_cast<size_t>((x & 1) * 2 + (y & 1))];
      raw[static_cast<size_t>(8 * y + x)] = c == 0 ? 40 : c == 1 ? 100 : 200;
    }
  }
  std::vector<uint16_t> deep(raw.begin(), raw.end());
  for (uint16_t& v : deep) v = static_cast<uint16_t>(v * 16);
  const std::array<uint8_t, 3> right{40, 100, 200};
  const auto pixel = [](uint32_t code, const void* data, int depth) {
    std::vector<uint8_t> picture(24 * 8);
    EXPECT_TRUE(debayer(code, 8, 8, data, picture.data(), depth));
    return std::array{picture[24 * 4 + 9], picture[24 * 4 + 10], picture[24 * 4 + 11]};
  };
  EXPECT_EQ(pixel(fourcc("GBRG"), raw.data(), 8), right);
  EXPECT_EQ(pixel(fourcc("ABCD"), raw.data(), 8), right);
  EXPECT_EQ(pixel(fourcc("GBRG"), deep.data(), 12), right);
  EXPECT_EQ(pixel(fourcc("GRBG"), raw.data(), 8), (std::array<uint8_t, 3>{200, 100, 40}));
  EXPECT_EQ(pixel(fourcc("YYYY"), deep.data(), 12)[1], raw[4 * 8 + 3]);
  const std::vector<uint16_t> white(64, 65535);
  EXPECT_EQ(pixel(fourcc("YYYY"), white.data(), 16)[0], 255);
  uint8_t untouched = 5;
  EXPECT_FALSE(debayer(fourcc("RGGB"), 1, 1, raw.data(), &untouched, 8));
  EXPECT_FALSE(debayer(fourcc("RGGB"), 8, 8, raw.data(), &untouched, 7));
  EXPECT_EQ(untouched, 5);

  const uint8_t pair[] = {235, 128, 16, 128};
  uint8_t two[6];
  ASSERT_TRUE(debayer(fourcc("YUY2"), 2, 1, pair, two, 8));
  EXPECT_EQ(two[0], 254);
  EXPECT_EQ(two[3], 0);
}

TEST(Clarity, VarianceOfTheMiddle) {
  std::vector<uint8_t> picture(32 * 10);
  for (int y : {4, 5}) {
    for (int x : {4, 5}) std::fill_n(picture.begin() + 32 * y + 3 * x, 3, static_cast<uint8_t>(x == 5 ? 100 : 0));
  }
  EXPECT_EQ(calc_clarity_factor(picture.data(), 24, 10, 10), 2500);
  EXPECT_EQ(calc_clarity_factor(picture.data(), 24, 5, 5), 0);
  EXPECT_EQ(calc_clarity_factor(picture.data(), 16, 10, 10), 0);
  EXPECT_EQ(calc_clarity_factor(nullptr, 24, 10, 10), 0);
}

}  // namespace
