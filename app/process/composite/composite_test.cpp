#include "app/process/composite/composite.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "imaging/bitmap/testing_dib.h"

namespace {

using namespace testing_dib;

PackedDib flat(int level, int width = 1) {
  return make_indexed(width, 1, 8, [=](int, int) { return level; });
}
Colour one_pixel(const std::vector<CompositeChannel>& channels, CompositeTone tone = {}) {
  return colour_of(composite_render(1, 1, channels, {tone}), 0, 0);
}

TEST(Composite, ChannelsAddUpAndTheBackgroundShowsInTheDark) {
  const CompositeChannel orange{flat(100), make_color(255, 128, 64)};
  EXPECT_EQ(one_pixel({}), (Colour{0, 0, 0}));
  EXPECT_EQ(one_pixel({orange}), (Colour{100, 50, 25}));
  EXPECT_EQ(one_pixel({orange, orange, orange}), (Colour{255, 150, 75}));
  for (const auto& [over, sum] : {std::pair{9, 209}, {24, 187}, {25, 29}, {255, 255}})
    EXPECT_EQ(one_pixel({{.image = flat(200), .background = true}, {flat(over)}}), (Colour{sum, sum, sum})) << over;
}

TEST(Composite, BestFitStretchesAllButTheTails) {
  const auto halves = [](int x, int) { return x == 0 ? 0 : x == 1 ? 255 : x % 2 ? 25 : 230; };
  const CompositeTone fit = composite_best_fit(make_indexed(100, 1, 8, halves));
  EXPECT_EQ(fit, (CompositeTone{50, 63, 50}));
  for (const auto& [from, to] : {std::pair{25, 0}, {26, 1}, {229, 254}, {230, 255}})
    EXPECT_EQ(one_pixel({{flat(from)}}, fit).g, to) << from;
  EXPECT_EQ(composite_best_fit(flat(40, 5)), CompositeTone{});
  // The two pixels have the luminances 0 and 117.
  const PackedDib green = make24(2, 1, [](int x, int) { return Colour{0, 200 * x, 0}; });
  EXPECT_EQ(composite_best_fit(green), (CompositeTone{76, 85, 50}));
  EXPECT_EQ(values_of(composite_grey(green)), (std::vector<uint8_t>{0, 117}));
}

int level(double value) {
  return static_cast<int>(std::clamp(value + 0.5, 0.0, 255.0));
}
int toned(int value, CompositeTone t) {
  const double d = (t.contrast - 50) * 96.0 / 50, e = (t.brightness - 50) * 128.0 / 50;
  const int linear = level((value + e - d) * 255 / (255 - 2 * d));
  return level(std::pow(linear / 255.0, 0.00062 * t.gamma * t.gamma - 0.111 * t.gamma + 5) * 255);
}

TEST(Composite, EqualsThePlainSumsPixelByPixel) {
  constexpr int kWidth = 203, kHeight = 37;
  const std::vector<CompositeChannel> channels = {
      {random_image(kWidth, kHeight, 8, 1), make_color(255, 0, 7), {{20, 60, 30}, {3, 0}}},
      {random_image(kWidth, kHeight, 8, 2), make_color(1, 77, 254), {{}, {-70, 9}}},
      {random_image(kWidth, kHeight, 8, 3), make_color(9, 9, 9), {{}, {kWidth + 1, 0}}},
      {random_image(kWidth, kHeight, 8, 4), make_color(250, 200, 99), {{70, 100, 90}, {0, -5}}, true}};
  const CompositeAdjustment whole{{55, 45, 60}, {-1, 2}};
  const PackedDib expected = make24(kWidth, kHeight, [&](int x, int y) {
    Colour c;
    for (const CompositeChannel& channel : channels) {
      const int from_x = x - whole.shift.x - channel.adjustment.shift.x;
      const int from_y = y - whole.shift.y - channel.adjustment.shift.y;
      if (from_x < 0 || from_x >= kWidth || from_y < 0 || from_y >= kHeight) continue;
      const int s = toned(index_of(channel.image, from_x, from_y), channel.adjustment.tone);
      const int over = channel.background ? level(0.587 * c.g + 0.299 * c.r + 0.114 * c.b) : 0;
      const double a = over < 10   ? 1
                       : over < 25 ? std::pow(over / 10.0, std::log(0.4) / std::log(50))
                                   : (255 - over) * 0.02 / 230;
      c = {level(s * red_of(channel.colour) * a / 255 + c.r), level(s * green_of(channel.colour) * a / 255 + c.g),
           level(s * blue_of(channel.colour) * a / 255 + c.b)};
    }
    return Colour{toned(c.r, whole.tone), toned(c.g, whole.tone), toned(c.b, whole.tone)};
  });
  EXPECT_TRUE(values_of(composite_render(kWidth, kHeight, channels, whole)) == values_of(expected));
}

}  // namespace
