#include <gtest/gtest.h>

#include "app/capture/live_geometry.h"

namespace {

LiveGeometry camera(int width, int height) {
  return {.capture = {width, height}, .video = {width, height}};
}

TEST(LiveGeometry, SizeFollowsBinningRotationAndRegion) {
  LiveGeometry g = camera(1280, 960);
  g.binning = 3;
  EXPECT_EQ(g.live_image(), QSize(426, 320));
  g = camera(1280, 963);
  EXPECT_EQ(g.live_image(), QSize(1280, 962));
  g.roi = {0, 0, 640, 480};
  g.rotation = 90;
  EXPECT_EQ(g.live_image(), QSize(480, 640));
}

TEST(LiveGeometry, RectanglesGoToTheSensorAndBack) {
  LiveGeometry g = camera(1280, 960);
  g.rotation = 90;
  EXPECT_EQ(g.MapSensorRect({100, 50, 200, 100}, true), QRectF(50, 660, 100, 200));
  for (const bool region : {false, true}) {
    g.roi = region ? QRect(100, 40, 600, 300) : QRect();
    for (g.rotation = 0; g.rotation < 360; g.rotation += 90) {
      for (int flips = 0; flips < 4; ++flips) {
        g.flips = {bool(flips & 1), bool(flips & 2)};
        const QRectF rect(10, 20, 130, 40);
        EXPECT_EQ(g.MapSensorRect(g.MapSensorRect(rect, true), false), rect) << g.rotation << ' ' << flips;
      }
    }
  }
}

TEST(LiveGeometry, DraggedRegion) {
  LiveGeometry g = camera(1280, 960);
  EXPECT_EQ(g.GetRoiForSensor({10, 0, 33, 40}), QRect(10, 0, 34, 40));
  EXPECT_EQ(g.GetRoiForSensor({0, 0, 30, 40}), std::nullopt);
  g.roi = {100, 0, 200, 960};
  g.flips.horizontal = true;
  EXPECT_EQ(g.GetRoiForSensor({0, 0, 50, 40}), QRect(250, 0, 50, 40));
}

TEST(LiveGeometry, RegionsPlaceInThePicture) {
  LiveGeometry g = camera(1280, 960);
  g.roi = {100, 0, 200, 960};
  EXPECT_EQ(g.roi_place(), QPoint(100, 0));
  g.flips.horizontal = true;
  EXPECT_EQ(g.roi_place(), QPoint(980, 0));
  g.binning = 2;
  EXPECT_EQ(g.roi_place(), QPoint(490, 0));
}

TEST(LiveGeometry, LengthsKeepTheirValueInAnotherSize) {
  EXPECT_EQ(resized({2592, 1944}, 2.2F, {1280, 960}, 4.4F).mapRect(QRectF(1296, 972, 100, 100)),
            QRectF(640, 480, 50, 50));
  const LiveGeometry whole = camera(1920, 1080), part{.capture = whole.capture, .video = {640, 480}};
  EXPECT_EQ(resized(whole, part).mapRect(QRectF(960, 540, 225, 225)), QRectF(320, 240, 100, 100)) << "cut out";
  EXPECT_EQ(resized(part, whole).mapRect(QRectF(320, 240, 100, 100)), QRectF(960, 540, 225, 225));
  EXPECT_EQ(resized(camera(1280, 720), camera(640, 360)).m11(), 0.5) << "opened again with another size";
  // The second picture has another shape, and the size of its pixels isn't known. So the scale follows from the widths.
  EXPECT_EQ(resized({1920, 1080}, 0, {640, 480}, 0).mapRect(QRectF(960, 540, 300, 300)), QRectF(320, 240, 100, 100));
}

TEST(LiveGeometry, MiddleOfASmallRegion) {
  const QRectF middle = middle_of_roi({200, 100, 100, 100});
  EXPECT_NEAR(middle.left(), 220, 1e-9);
  EXPECT_NEAR(middle.width(), 60, 1e-9);
}

}  // namespace
