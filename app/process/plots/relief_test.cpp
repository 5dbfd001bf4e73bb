#include "app/process/plots/relief.h"

#include <gmock/gmock.h>

#include "imaging/bitmap/testing_dib.h"

using testing::ElementsAre;
using testing_dib::Colour;
using testing_dib::random_image;

TEST(Relief, has_the_heights_of_the_pixels_and_keeps_a_star) {
  const auto grey = [](int x, int y) { return 100 * y + x; };
  EXPECT_THAT(Relief(testing_dib::make_indexed(3, 3, 8, grey)).heights, ElementsAre(0, 1, 100, 101));
  EXPECT_THAT(Relief(testing_dib::make_indexed(2, 2, 1, [](int x, int) { return x; })).heights,
              ElementsAre(0, 1, 0, 1));
  EXPECT_THAT(Relief(random_image(1, 9, 24)).heights, ElementsAre());
  const Relief sky(testing_dib::make24(1500, 700, [](int x, int y) {
    return x == 1499 && y == 333 ? Colour{107, 107, 107} : Colour{};
  }));
  EXPECT_LT(sky.heights.size(), 300000u);
  EXPECT_EQ(std::ranges::count(sky.heights, 107), 1);
}

TEST(Relief, is_whole_and_what_stands_in_front_covers_the_rest_from_every_side) {
  // The relief is a pillar on flat ground. In the middle of each drawn picture stands the top of the pillar.
  const Relief pillar(
      testing_dib::make_indexed(40, 40, 1, [](int x, int y) { return std::abs(x - 20) < 5 && std::abs(y - 20) < 5; }));
  const ColorRef colours[] = {make_color(255, 0, 0), make_color(0, 255, 0)};
  for (const double turn : {-303.3, 0.0, 90.0, 140.0, 225.0}) {
    SCOPED_TRACE(turn);
    const QImage picture = draw_relief(pillar, {.y_rotation = turn}, colours, {201, 200});
    EXPECT_EQ(picture.pixel(100, 100), qRgb(0, 255, 0));
    EXPECT_EQ(picture.pixel(0, 0), 0u);
    int holes = 0;
    for (int y = 100; y < 140; ++y) {
      for (int x = 80; x < 120; ++x) holes += qAlpha(picture.pixel(x, y)) < 255;
    }
    EXPECT_EQ(holes, 0);
  }
  EXPECT_EQ(draw_relief(pillar, {.x_rotation = 90}, colours, {200, 200}).pixel(60, 100), qRgb(255, 0, 0));
  EXPECT_FALSE(draw_relief(pillar, {.x_rotation = 0, .scale = 10, .offset = 5}, colours, {3, 2}).isNull());
  EXPECT_FALSE(draw_relief(Relief(random_image(1, 1, 24)), {}, colours, {3, 2}).isNull());
}
