#include <gmock/gmock.h>

#include <cmath>
#include <random>
#include <set>
#include <thread>

#include "camlib/models/exposure.h"
#include "camlib/models/gain_codes.h"
#include "camlib/sim/testing_boards.h"

namespace {

TEST(ModelTable, ProductIdsAreUniqueAndUsb2RowsFollowTheirUsb3Row) {
  std::set<uint16_t> ids;
  const auto rows = model_table();
  EXPECT_EQ(rows.size(), 118u);
  for (size_t i = 0; i < rows.size(); i++) {
    const ZentrixModel& m = rows[i].model;
    for (const uint16_t id : rows[i].product) EXPECT_TRUE(id == 0 || ids.insert(id).second) << std::hex << id;
    if (!(m.flags & ZENTRIX_FLAG_USB3)) continue;
    const ZentrixModel& usb2 = rows[i + 1].model;
    EXPECT_EQ(std::u16string(m.name) + u"(USB2.0)", usb2.name);
    EXPECT_EQ(m.flags ^ usb2.flags, ZENTRIX_FLAG_USB3 | ZENTRIX_FLAG_USB3_OVER_USB2);
    EXPECT_EQ(m.resolution[0].width, usb2.resolution[0].width);
  }
}

// Each row of a matrix must add up to about 1, or grey would get a colour.
TEST(ModelTable, ColourMatricesKeepGreyAsItIs) {
  for (const ModelTableEntry& row : model_table())
    for (size_t i = 0; row.info->matrix && i < 9; i += 3)
      EXPECT_NEAR((*row.info->matrix)[i] + (*row.info->matrix)[i + 1] + (*row.info->matrix)[i + 2], 1, 0.15)
          << platform::to_utf8(row.model.name) << ", row " << i / 3;
}

// A simulated camera makes its frames as its registers say. If the library writes wrong values to them, a frame gets
// the wrong size or brightness, and this test fails.
TEST(EveryModel, SendsFramesAndStillsAtEverySizeSpeedAndDepth) {
  const auto brightness = [](const SimFrame& f) { return f.exposure_us * f.gain * f.light; };
  std::vector<uint8_t> image;
  for (const ModelTableEntry& row : model_table()) {
    SCOPED_TRACE(platform::to_utf8(row.model.name));
    TestCamera camera(row.model.name);
    PLHlperBase& helper = *camera.helper;
    const MemberInfo& info = helper.info();
    for (uint32_t index = 0; index < row.model.preview; index++) {
      for (const uint16_t speed : {uint16_t{0}, uint16_t{info.max_speed}}) {
        helper.SetSpeed(speed, false);
        helper.SetSkipMode(index != 1);  // size 1 is binned, smaller sizes skip pixels
        ASSERT_TRUE(camera.start(index));
        helper.put_AutoExpoEnable(false);
        helper.put_ExpoAGain(200);
        for (const bool high : {false, true}) {
          if (high && !helper.has(ZENTRIX_FLAG_HIGHDEPTH)) continue;
          helper.put_HighBitDepth(high);
          ASSERT_EQ(camera.grab(), kGrabFrame);
          const SimFrame sent = camera.sim->frame();
          EXPECT_EQ(sent.width, info.size[index].sent_width());
          EXPECT_EQ(sent.height, info.size[index].sent_height());
          EXPECT_EQ(sent.depth, high ? info.raw_bits : 8);
          EXPECT_TRUE(std::ranges::equal(camera.slot.samples(), camera.sim->picture(camera.sim->frames_sent())));
        }
        helper.put_HighBitDepth(false);
        const SimFrame live = camera.sim->frame();
        for (uint32_t still = 0; still < row.model.still && speed == info.max_speed; still++) {
          const ZentrixResolution& size = row.model.resolution[still];
          image.resize(std::max(image.size(), size_t{size.width} * size.height * 3 + size.height * 4));
          const int longer = index % 2 ? 4 : 1;
          helper.LengthenExposure(longer);
          helper.SwitchResolution(still, true);
          Exposed exposed;
          const int result = helper.GrabStill({.index = still, .image = image, .exposed = &exposed});
          EXPECT_EQ(result, kGrabFrame) << still;
          const SimFrame taken = camera.sim->frame();
          EXPECT_EQ(taken.width, info.size[still].width);
          EXPECT_NEAR(exposed.time, taken.exposure_us, 0.04 * taken.exposure_us + 200) << "still " << still;
          EXPECT_NEAR(brightness(taken) / brightness(live), longer, 0.06 * longer)
              << "still " << still << ", live " << index;
          helper.LengthenExposure(1);
          helper.SwitchResolution(index, false);
          ASSERT_EQ(camera.grab(), kGrabFrame) << "back to the live picture";
          EXPECT_TRUE(camera.sim->frame() == live) << "as bright as before";
        }
        helper.StopSensor();
      }
    }
  }
}

TEST(EveryModel, SensorIsExposedAsAskedFor) {
  for (const ModelTableEntry& row : model_table()) {
    SCOPED_TRACE(platform::to_utf8(row.model.name));
    TestCamera camera(row.model.name);
    const MemberInfo& info = camera.helper->info();
    for (uint32_t index = info.previews; index-- > 0;) {
      ASSERT_TRUE(camera.start(index));
      camera.helper->put_AutoExpoEnable(false);
      for (uint32_t time : {info.exposure.minimum, 10000u, 94000u, 1000000u, info.exposure.maximum}) {
        time = std::min(time, info.exposure.maximum);
        for (uint16_t speed = 0; speed <= info.max_speed; speed++) {
          camera.helper->SetSpeed(speed, false);
          ASSERT_EQ(camera.helper->put_ExpoTime(time), S_OK);
          ASSERT_EQ(camera.grab(), kGrabFrame);
          const SimFrame sent = camera.sim->frame();
          // Some sensors can't expose for less than 4 lines, so an error of this size is allowed.
          const double lines = std::max(200.0, 4 * sent.line_us);
          // The sensor of 4.9 megapixels is a little faster at its two slowest speeds than the library assumes.
          const double share = speed < 2 && std::u16string_view(info.name).ends_with(u"4M9") ? 0.04 : 0.002;
          EXPECT_NEAR(camera.sim->exposure_us(), time, share * time + lines) << "size " << index << ", speed " << speed;
          EXPECT_EQ(camera.slot.exposed.time, time);
        }
      }
    }
    for (const uint16_t gain : {info.gain.minimum, uint16_t{200}, info.gain.maximum}) {
      ASSERT_EQ(camera.helper->put_ExpoAGain(gain), S_OK);
      EXPECT_NEAR(camera.sim->frame().gain * 100, gain, 0.03 * gain + 5);
    }
    for (const uint16_t between_steps : {107, 190}) {
      ASSERT_EQ(camera.helper->put_ExpoAGain(between_steps), S_OK);
      ASSERT_EQ(camera.grab(), kGrabFrame);
      EXPECT_NEAR(camera.slot.exposed.gain, camera.sim->frame().gain * 100, 2);
    }
  }
}

TEST(EveryModel, SendsTheRegionThatItPromises) {
  for (const ModelTableEntry& row : model_table()) {
    if (!(row.model.flags & ZENTRIX_FLAG_ROI)) continue;
    SCOPED_TRACE(platform::to_utf8(row.model.name));
    TestCamera camera(row.model.name);
    for (uint32_t index = 0; index < row.model.preview; index++) {
      camera.helper->usb().clear_roi();
      ASSERT_TRUE(camera.start(index));
      const auto [width, height] = row.model.resolution[index];
      const int w = static_cast<int>(width), h = static_cast<int>(height);
      for (const RawRect& wanted : {RawRect{100, 60, 220, 180}, RawRect{w - 50, h - 30, w - 2, h}, RawRect{}}) {
        camera.helper->usb().put_roi(wanted);
        ASSERT_EQ(camera.grab(), kGrabFrame);
        const SimFrame sent = camera.sim->frame();
        const RawRect& promised = camera.slot.transferred.empty() ? RawRect{0, 0, w, h} : camera.slot.transferred;
        EXPECT_EQ((RawRect{sent.left, sent.top, sent.left + sent.width, sent.top + sent.height}), promised) << index;
        EXPECT_TRUE(promised.left <= wanted.left && promised.top <= wanted.top && promised.right >= wanted.right &&
                    promised.bottom >= wanted.bottom);
      }
      camera.helper->StopSensor();
    }
  }
}

// Cameras that can't send a region are asked for one, and must not write anything to the sensor. Some of them have the
// same sensor as a model that can send regions.
TEST(EveryModel, ThatReadsNoRegionsKeepsItsSensorAsItIs) {
  for (const ModelTableEntry& row : model_table()) {
    if (row.model.flags & (ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_USB3_OVER_USB2)) continue;
    SCOPED_TRACE(platform::to_utf8(row.model.name));
    TestCamera camera(row.model.name);
    ASSERT_TRUE(camera.start(row.model.preview - 1));
    camera.helper->put_AutoExpoEnable(false);
    camera.sim->take_trace();
    camera.helper->usb().put_roi({100, 60, 220, 180});
    ASSERT_EQ(camera.grab(), kGrabFrame);
    EXPECT_THAT(camera.sim->take_trace(), testing::IsEmpty());
  }
}

// One thread grabs frames while another one changes settings, so that the thread sanitizer can find data races. No grab
// may fail until the test stops the stream.
TEST(EveryModel, TakesSettingsFromOtherThreadsWhileItStreams) {
  for (const ModelTableEntry& row : model_table()) {
    SCOPED_TRACE(platform::to_utf8(row.model.name));
    TestCamera camera(row.model.name);
    PLHlperBase& helper = *camera.helper;
    const MemberInfo& info = helper.info();
    std::mt19937 random(3);
    for (int round = 0; round < 2; round++) {
      camera.stop.reset();
      ASSERT_TRUE(camera.start(random() % info.previews));
      std::atomic<int> frames{0}, result{kGrabFrame};
      std::thread grabber([&] {
        while ((result = camera.grab()) >= kGrabNone) frames += result == kGrabFrame;
      });
      // The loop has a limit, so that a camera that sends no frames can't hang the test. The tests above find such a
      // camera.
      for (int i = 0; result >= kGrabNone && (i < 50 || (frames < 5 && i < 1'000'000)); i++) {
        switch (random() % 6) {
          case 0:
            helper.put_ExpoTime(info.exposure.minimum + random() % 100000);
            break;
          case 1:
            helper.put_ExpoAGain(static_cast<uint16_t>(info.gain.minimum + random() % 300));
            break;
          case 2:
            helper.SetSpeed(static_cast<uint16_t>(random() % (info.max_speed + 1u)), false);
            break;
          case 3:
            helper.put_AutoExpoEnable(random() % 2);
            break;
          case 4:
            helper.usb().put_roi(random() % 2 ? RawRect{} : RawRect{20, 40, 220, 140});
            break;
          case 5:
            helper.put_Hz(random() % 3);
            break;
        }
        std::this_thread::yield();
      }
      camera.stop.set();
      grabber.join();
      EXPECT_EQ(result, kGrabStopped);
      helper.StopSensor();
    }
  }
}

TEST(Gains, AsTheSensorsWantThem) {
  const struct {
    uint32_t code, expected;
  } cases[] = {
      {gain_tenth_db(200), 60},
      {gain_tenth_db(5000), 339},
      {gain_third_db(200), 20},
      {gain_offset_db(100), 0},
      {gain_reciprocal_a(200), 1024},
      {gain_reciprocal_b(200), 1024},
      {gain_usb2_ccd(100, 495, 225), 224},
      {gain_usb2_ccd(501, 495, 225), 225},
      {gain_usb3_ccd(100, 1.1), 30},
      {gain_usb3_ccd(4700, 1.1), 964},
      {gain_usb3_ccd(100, 1.4), 89},
      {gain_usb3_ccd(4700, 1.4), 1023},
      {gain_0m3(146), 58},
      {gain_1m3(300), 194},
      {gain_e1m2(450), 4},
      {gain_3m1(426), 63},
      {gain_3m1(427), 96},
      {gain_usb3_3m1(104), 7},
      {gain_5m0(142), 17},
      {calc_analog_gain_code(100), 4201},
      {calc_analog_gain_code(158), 4306},
      {gain_9m8(158), 8192 + 82},
      {gain_16m2(100), 0x10C},
      {gain_16m2(1400), 511},
      {gain_18m1(100, true), 0x2C89},
      {gain_18m1(100, false), 0x1609},
  };
  for (size_t i = 0; i < std::size(cases); i++) EXPECT_EQ(cases[i].code, cases[i].expected) << "row " << i;
}

TEST(Exposure, StretchesTheFrameWhenItIsLonger) {
  const FrameRule rule{.base = 1000, .short_below = 994, .margin = 8, .long_shutter = 8, .early = 1};
  EXPECT_EQ(frame_timing(exposure_lines(10000, 24.61, 408), rule), (FrameTiming{1000, 396}));
  EXPECT_EQ(frame_timing(exposure_lines(20000, 24.61, 408), rule), (FrameTiming{1214, 8}));
}

TEST(Usb3SonyCmos2M3Alt, WaitsForItsFpgaAndTellsItsVersion) {
  TestCamera camera(u"Usb3SonyCmos2M3Alt");
  char version[16];
  EXPECT_EQ(camera.helper->get_FpgaVersion(version), S_OK);
  EXPECT_STREQ(version, "1.2");
  camera.helper->StopSensor();
  camera.sim->fail(kRequestRead, 1000);
  EXPECT_FALSE(camera.helper->Open());
  camera.sim->fail(kRequestRead, 0);
  EXPECT_TRUE(camera.helper->Open());
}

}  // namespace
