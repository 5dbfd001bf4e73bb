#include <gtest/gtest.h>

#include "camlib/core/testing_core.h"

namespace {

HRESULT frame_info(HZentrix camera, ZentrixFrameInfo* info) {
  return face_of<IZentrixInternal>(camera, kIidZentrixInternal)->get_FrameInfo(info);
}

class FrameInfo : public testing::Test {
 protected:
  ZentrixFrameInfo pull(bool still) {
    const auto get = still ? Zentrix_PullStillImage : Zentrix_PullImage;
    std::vector<uint8_t> image(2048 * 1536 * 3);
    int width = 0, height = 0;
    EXPECT_EQ(get(c.camera, image.data(), 24, &width, &height), S_OK);
    ZentrixFrameInfo info{};
    EXPECT_EQ(frame_info(c.camera, &info), S_OK);
    return info;
  }
  OpenCameraForTest c{u"Usb2CmosF3M1"};
};

TEST_F(FrameInfo, StaysThatOfTheImageWhateverIsChanged) {
  ZentrixFrameInfo none;
  EXPECT_EQ(frame_info(c.camera, &none), E_UNEXPECTED);
  Zentrix_put_AutoExpoEnable(c.camera, 0);
  Zentrix_put_ExpoTime(c.camera, 20000);
  Zentrix_put_ExpoAGain(c.camera, 200);
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BINNING, 0x83), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
  ASSERT_EQ(Zentrix_Snap(c.camera, 0), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_STILLIMAGE));
  Zentrix_put_ExpoTime(c.camera, 70000);
  Zentrix_put_ExpoAGain(c.camera, 300);

  float sensor = 0;
  Zentrix_get_PixelSize(c.camera, 0, &sensor, nullptr);
  const struct {
    bool still;
    // Number of sensor pixels along a side of an image pixel. For the live image it is 6: the camera makes one pixel
    // from 2 to reach the size of 1024 x 768, and the library then bins 3 of these pixels into one.
    int binning;
  } cases[] = {{false, 6}, {true, 1}};
  for (const auto& [still, binning] : cases) {
    const ZentrixFrameInfo info = pull(still);
    EXPECT_EQ(info.exposure, 20000u) << still;
    EXPECT_EQ(info.gain, 200) << still;
    EXPECT_EQ(info.binning, binning);
    EXPECT_EQ(info.numerator, binning * info.denominator);
    EXPECT_FLOAT_EQ(info.pixel_x, sensor * static_cast<float>(binning));
    EXPECT_GE(info.age, info.exposure);
    EXPECT_LT(info.age, 600'000'000u);
  }
}

// A thread gets an image from a camera. Then that camera is closed, and another one is opened, whose handle often has
// the same value. If the thread now asks for the new camera's frame info, it must not get that of the old image.
TEST(FrameInfos, OfAClosedCameraAreNotTheNextOnes) {
  auto c = std::make_unique<OpenCameraForTest>(u"Usb2CmosF3M1");
  ASSERT_EQ(c->pull_mode(), S_OK);
  platform::Event pulled(false), opened(false);
  std::thread other([&] {
    int width = 0, height = 0;
    ZentrixFrameInfo info{};
    EXPECT_FALSE(c->pull(24, &width, &height).empty());
    EXPECT_EQ(frame_info(c->camera, &info), S_OK);
    pulled.set();
    opened.wait(60000);
    EXPECT_EQ(frame_info(c->camera, &info), E_UNEXPECTED);
  });
  pulled.wait(60000);
  c.reset();
  c = std::make_unique<OpenCameraForTest>(u"Usb2CmosF3M1");
  opened.set();
  other.join();
}

// A pixel of the live picture is the sum of 2 x 2 pixels, but the still has another size and isn't binned. With
// automatic exposure the still would be exposed longer, to be as bright as the live picture. Here the user has set the
// exposure time, so the still must keep it.
TEST_F(FrameInfo, AStillIsExposedAsTheUserHasSet) {
  Zentrix_put_AutoExpoEnable(c.camera, 0);
  Zentrix_put_ExpoTime(c.camera, 10000);
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BINNING, 2), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_EQ(Zentrix_Snap(c.camera, 0), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_STILLIMAGE));
  EXPECT_EQ(pull(true).exposure, 10000u);
}

// While the stream is paused, automatic exposure is paused, too. So the sensor's exposure is changed only by the still,
// which must also change it back.
TEST_F(FrameInfo, AfterAStillTheLivePictureIsExposedAsBefore) {
  Zentrix_put_AutoExpoEnable(c.camera, 1);
  ASSERT_EQ(Zentrix_put_Option(c.camera, ZENTRIX_OPTION_BINNING, 2), S_OK);
  ASSERT_EQ(face_of<IZentrixStillImage>(c.camera, kIidZentrixStillImage)->put_StillIndex(1), S_OK);
  ASSERT_EQ(c.pull_mode(), S_OK);
  ASSERT_TRUE(c.wait(ZENTRIX_EVENT_IMAGE));
  ASSERT_EQ(Zentrix_Pause(c.camera, 1), S_OK);
  std::vector<uint8_t> image(1024 * 768 * 3);
  ASSERT_EQ(c.camera->SnapSync(image.data(), image.size(), nullptr), S_OK);
  uint32_t live = 0;
  Zentrix_get_ExpoTime(c.camera, &live);
  ZentrixFrameInfo still;
  ASSERT_EQ(frame_info(c.camera, &still), S_OK);
  EXPECT_EQ(still.exposure, 4 * live) << "as bright as the sum of four pixels";
  EXPECT_LT(c.sim->exposure_us(), 2 * live);
}

// The exposure changes while images come. A callback must get the exposure of its own image, though the grab thread may
// already have read newer frames.
TEST_F(FrameInfo, IsThatOfTheImageInACallback) {
  struct Seen {
    HZentrix camera;
    std::atomic<uint32_t> exposure{0};
  } seen{c.camera};
  ASSERT_EQ(Zentrix_StartPushMode(
                c.camera,
                [](const void*, const BitmapInfoHeader*, int, void* ctx) {
                  auto* s = static_cast<Seen*>(ctx);
                  ZentrixFrameInfo info{};
                  EXPECT_EQ(frame_info(s->camera, &info), S_OK);
                  s->exposure = static_cast<uint32_t>(info.exposure);
                },
                &seen),
            S_OK);
  Zentrix_put_AutoExpoEnable(c.camera, 0);
  for (const uint32_t time : {20000u, 3000u}) {
    Zentrix_put_ExpoTime(c.camera, time);
    for (int i = 0; i < 6000 && seen.exposure != time; i++) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(seen.exposure, time);
  }
  Zentrix_Stop(c.camera);
}

}  // namespace
