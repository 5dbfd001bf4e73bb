/*
 * Checks the table and matrix makers against fixed numbers, with the edges where rounding,
 * clipping or a fallback decides the result. Each test calls the public functions directly and
 * shares nothing with the others. Where depth matters, the same expectations run over several
 * depths, with the results shifted down to 8 bits or the positions scaled up.
 */
#include "camlib/isp/tables.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace {

TEST(Tables, ColorTemperature) {
  const struct {
    int temperature, tint;
    std::array<int32_t, 3> gains;
  } cases[] = {{5000, 1000, {256, 308, 417}}, {10000, 1000, {435, 355, 256}}, {2000, 1000, {256, 1014, 11267}},
               {6503, 1200, {256, 307, 256}}, {7000, 1000, {286, 274, 256}},  {6503, 1000, {256, 256, 256}}};
  for (const auto& c : cases) EXPECT_EQ(temp_tint_to_gains(c.temperature, c.tint), c.gains) << c.temperature;
  int temperature = 0, tint = 0;
  EXPECT_TRUE(gains_to_temp_tint({256, 308, 417}, &temperature, &tint));
  // The way back is not exact: the search stops at an interval of 10 or less, and the integer
  // gains have already lost their fractions.
  EXPECT_EQ(temperature, 5005);
  EXPECT_EQ(tint, 999);
  // A green gain ten times the others means a tint near 10000, far above the limit of 2500.
  EXPECT_FALSE(gains_to_temp_tint({256, 2560, 256}, &temperature, &tint));
}

TEST(Tables, Tone) {
  // 128 * 2.008 is 257, cut to 255.
  EXPECT_EQ(tone_table(8, 0, 64, 100)[128], 255);
  EXPECT_EQ(tone_table(8, 0, -64, 100)[128], 64);
  // 255 * sqrt(128 / 255) is 180.7, and the fraction is dropped.
  EXPECT_EQ(tone_table(8, 0, 0, 50)[128], 180);
  EXPECT_EQ(tone_table(8, 0, 0, 180)[128], 73);
  for (int depth : {8, 10, 12, 14, 16}) {
    EXPECT_TRUE(tone_table(depth, 0, 0, 100).empty());
    // Contrast leaves the middle grey as it is.
    const IspTable t = tone_table(depth, 100, 0, 100);
    // The quarter points move away from the middle by 100 / 255 of their distance: 64 - 25.1 and
    // 192 + 25.1 at 8 bits.
    const int quarter = 1 << (depth - 2);
    EXPECT_EQ(t[static_cast<size_t>(quarter) * 2], quarter * 2);
    EXPECT_EQ(t[static_cast<size_t>(quarter)] >> (depth - 8), 38);
    EXPECT_EQ(t[static_cast<size_t>(quarter) * 3] >> (depth - 8), 217);
  }
  const IspTable levels = level_table(8, 16, 235);
  EXPECT_EQ(levels[16], 0);
  EXPECT_EQ(levels[235], 255);
  EXPECT_EQ(levels[240], 255);
  // 3760 lies 3504 above the low end, and 3504 * 255 / 219 is 4080, which is 255 at 12 bits and
  // not the largest sample.
  EXPECT_EQ(level_table(12, 16, 235)[235 * 16], 4080);
}

TEST(Tables, BuiltInCurves) {
  const int known[][4] = {{8, 115, 194, 239},
                          {10, 460, 777, 956},
                          {12, 1842, 3108, 3825},
                          {14, 7371, 12432, 15302},
                          {16, 29483, 49730, 61207}};
  for (const auto& k : known) {
    const IspTable& c = default_curve(k[0]);
    const size_t quarter = size_t{1} << (k[0] - 2);
    EXPECT_EQ(c.size(), quarter * 4);
    for (size_t i = 0; i < 3; ++i) EXPECT_EQ(c[quarter * (i + 1)], k[i + 1]) << k[0];
    EXPECT_EQ(c.back(), quarter * 4 - 1);
    // Rising knots must give a curve that does not fall anywhere between them; the limited slopes
    // see to that.
    EXPECT_TRUE(std::is_sorted(c.begin(), c.end()));
  }
  // The loop has checked the quarter points and the end, so just the other knots remain.
  const IspTable& c = default_curve(8);
  const int points[][2] = {{0, 0},   {1, 0},   {2, 1},    {4, 3},     {8, 10},
                           {16, 27}, {32, 60}, {96, 159}, {160, 220}, {224, 250}};
  for (const auto& p : points) EXPECT_EQ(c[static_cast<size_t>(p[0])], p[1]);
}

TEST(Tables, HueAndSaturation) {
  const auto m = combined_matrix(hs_matrix(30, 200), {1, 0, 0, 0, 1, 0, 0, 0, 1});
  // Applies a row to red 200, green 100 and blue 50. The matrix itself does not clip, hence 259.
  const auto row = [&](size_t r) { return (m[r * 3] * 200 + m[r * 3 + 1] * 100 + m[r * 3 + 2] * 50) >> 14; };
  EXPECT_EQ(row(0), 259);
  EXPECT_EQ(row(1), 54);
  EXPECT_EQ(row(2), 129);
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // The huge number and the NaN sit in other columns, so the blue factor must remain exactly 1,
  // which is 16384.
  EXPECT_EQ(combined_matrix(hs_matrix(0, 128), {1e300, nan, 0, 0, 1, 0, 0, 0, 1})[8], 16384);
}

TEST(Tables, VignettingReachesTheCorner) {
  for (const auto [width, height] : {std::array{640, 480}, {1920, 1080}, {5472, 3648}, {5, 5}, {1, 1}}) {
    const auto gains = vignet_gains(width, height, 1, 0.25);
    const int w = width / 2, h = height / 2;
    // A renderer takes the truncated corner distance as index, so the table must reach at least
    // that far, for odd and tiny frames too.
    EXPECT_GT(gains.size(), static_cast<size_t>(std::sqrt(w * w + h * h)));
    EXPECT_EQ(gains[0], 1);
    // An amount of 100 sweeps the angle through many zeros of the cosine, where the reciprocal
    // would explode.
    for (double g : vignet_gains(width, height, 100, 0)) EXPECT_TRUE(std::isfinite(g));
  }
}

TEST(Tables, WhiteBalance) {
  const WbGains wb{{300, 256, 512}};
  EXPECT_TRUE(wb_table(8, wb, 1).empty());  // the channel with the smallest gain stays as it is
  EXPECT_EQ(wb_table(8, wb, 0)[100], 117);
  EXPECT_EQ(wb_table(8, wb, 2)[200], 255);
  EXPECT_EQ(wb.for_camera(), (std::array<uint16_t, 3>{300, 256, 512}));
  // A zero gain allows no ratio, and in the next case the ratio is too large for 16 bits; both
  // give neutral gains.
  EXPECT_EQ((WbGains{{0, 256, 256}}.for_camera()), (std::array<uint16_t, 3>{256, 256, 256}));
  EXPECT_EQ((WbGains{{1 << 30, 1, 1}}.for_camera()), (std::array<uint16_t, 3>{256, 256, 256}));
}

}  // namespace
