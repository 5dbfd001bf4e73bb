// Tests cameras whose FPGA makes the frame: USB3 with Sony sensors, USB2 with CMOS sensors.
#include <gmock/gmock.h>

#include <cmath>

#include "camlib/sim/testing_boards.h"

namespace {

class Registers {
 public:
  explicit Registers(TestCamera& camera)
      : sim_(*camera.sim), usb2_(!camera.helper->has(ZENTRIX_FLAG_USB3 | ZENTRIX_FLAG_USB3_OVER_USB2)) {}
  uint32_t fpga(uint16_t number) const { return sim_.reg(usb2_ ? kRequestWriteOld : kRequestWrite, number); }
  // Returns the value of a sensor's register, whether it was written directly or through the FPGA.
  uint32_t sensor(uint16_t number, int bytes = 1) const {
    uint32_t value = 0;
    for (int i = bytes; i-- > 0;)
      value = value << 8 | sim_.reg(usb2_ ? kRequestWrite : kRequestSensorWrite, static_cast<uint16_t>(number + i));
    return value;
  }
  uint32_t frame() const { return fpga(0x4000) << 16 | fpga(0x5000); }

 private:
  SimCamera& sim_;
  const bool usb2_;
};

TEST(FpgaCameras, TurnExposuresIntoLines) {
  const struct {
    const char16_t* model;
    bool high;
    uint32_t index, time;
    uint16_t shutter_register;
    uint32_t line, shutter, frame;
  } cases[] = {
      {u"Usb3SonyCmos1M2", false, 0, 10000, 0x3020, 408, 396, 1000},
      {u"Usb3SonyCmos1M2", false, 0, 20000, 0x3020, 408, 8, 1214},
      {u"Usb3SonyCmos1M2(USB2.0)", false, 0, 10000, 0x3020, 960, 743, 1000},
      {u"Usb3SonyCmos1M2(USB2.0)", true, 0, 10000, 0x3020, 1920, 871, 1000},
      {u"Usb3SonyIspCmos19M8", false, 2, 264, 0x000B, 210, 3744 - 59, 3744},
      {u"Usb3SonyIspCmos19M8(USB2.0)", true, 2, 264, 0x000B, 1632, 3744 - 8, 3744},
      {u"Usb2FpgaCmos1M2", false, 0, 10000, 0x3020, 1900, 801, 1100},
      {u"Usb2FpgaCmos5M3", false, 0, 10000, 0x3034, 12600, 1666, 1768},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::to_utf8(c.model) + ", " + std::to_string(c.time));
    TestCamera camera(c.model);
    ASSERT_TRUE(camera.start(c.index));
    camera.helper->put_AutoExpoEnable(false);
    camera.helper->put_HighBitDepth(c.high);
    ASSERT_EQ(camera.helper->put_ExpoTime(c.time), S_OK);
    const Registers r(camera);
    EXPECT_EQ(r.fpga(0x8000), c.line);
    EXPECT_EQ(r.sensor(c.shutter_register, 2), c.shutter);
    EXPECT_EQ(r.frame(), c.frame);
  }
}

TEST(FpgaCameras, WidenRegionsTowardsTheSideWithMoreRoom) {
  const struct {
    const char16_t* model;
    uint32_t index;
    RawRect wanted, sent;
  } cases[] = {
      {u"Usb3SonyCmos5M0Mono", 0, {100, 100, 200, 150}, {96, 100, 368, 164}},
      {u"Usb3SonyCmos5M0Mono", 0, {2400, 2000, 2448, 2048}, {2176, 1984, 2448, 2048}},
      {u"Usb3SonyCmos5M0Mono", 1, {100, 100, 200, 150}, {96, 100, 200, 152}},
      {u"Usb3SonyCmos5M0Mono", 1, {}, {}},
      {u"Usb2FpgaCmos1M2", 0, {1000, 0, 1100, 100}, {732, 0, 1100, 304}},
      {u"Usb2FpgaCmos1M2", 0, {}, {0, 0, 1280, 960}},
      {u"Usb3SonyCmos2M3", 0, {100, 100, 200, 200}, {}},
  };
  for (const auto& c : cases) {
    TestCamera camera(c.model);
    ASSERT_TRUE(camera.start(c.index));
    EXPECT_EQ(camera.helper->usb().NormalizeRoi(c.wanted), c.sent) << platform::to_utf8(c.model) << c.wanted.left;
  }
}

TEST(FpgaCameras, StartWithTheFullWindowAndTakeTheRegionBeforeTheFirstFrame) {
  for (const ModelTableEntry& row : model_table()) {
    const std::u16string_view name = row.model.name;
    if (!name.starts_with(u"Usb3Sony") && !name.starts_with(u"Usb2FpgaCmos")) continue;
    if (!(row.model.flags & ZENTRIX_FLAG_ROI) || (row.model.flags & ZENTRIX_FLAG_USB3_OVER_USB2)) continue;
    SCOPED_TRACE(platform::to_utf8(name));
    TestCamera camera(name);
    camera.helper->usb().put_roi({0, 0, 480, 400});
    for (int start = 0; start < 2; start++) {
      ASSERT_TRUE(camera.start(0));
      EXPECT_EQ(camera.sim->frame().width, camera.helper->info().size[0].width);
      ASSERT_EQ(camera.helper->GrabOne(camera.slot, camera.stop), kGrabFrame);
      EXPECT_EQ(camera.sim->frame().width, 480);
      camera.helper->StopSensor();
    }
  }
}

TEST(FpgaCameras, NarrowWindowsMakeShortLines) {
  TestCamera camera(u"Usb2FpgaCmos1M2");
  ASSERT_TRUE(camera.start(0));
  camera.helper->usb().put_roi({0, 0, 1024, 960});
  ASSERT_EQ(camera.grab(), kGrabFrame);
  EXPECT_EQ(Registers(camera).fpga(0x8000), 1644u);
}

TEST(FpgaCameras, ChangeBetweenSkippingAndBinningWhileASmallSizeIsRead) {
  for (const char16_t* model : {u"Usb3SonyCmos1M2", u"Usb3SonyCmos5M0Mono", u"Usb2FpgaCmos1M2"}) {
    SCOPED_TRACE(platform::to_utf8(model));
    TestCamera camera(model);
    PLHlperBase& helper = *camera.helper;
    ASSERT_TRUE(camera.start(0));
    helper.SetSkipMode(true);
    camera.sim->take_trace();
    helper.SetSkipMode(false);
    EXPECT_TRUE(camera.sim->take_trace().empty()) << "at full size";
    ASSERT_TRUE(camera.start(1));
    helper.put_AutoExpoEnable(false);
    for (const bool skip : {true, false}) {
      helper.SetSkipMode(skip);
      ASSERT_EQ(camera.grab(), kGrabFrame);
      EXPECT_EQ(camera.sim->frame().row, skip ? 2 : 1);
      EXPECT_NEAR(camera.sim->exposure_us(), 10000, 100);
    }
  }
}

TEST(SonyCameras, ThatDoNotAnswerAreNotOpenedOrStarted) {
  const struct {
    const char16_t* model;
    uint8_t request;
    bool opens;
  } cases[] = {{u"Usb3SonyCmos2M3Alt", kRequestRead, false},
               {u"Usb3SonyIspCmos3M1", kRequestRead, false},
               {u"Usb3SonyCmos2M3", kRequestControl, false},
               {u"Usb3SonyCmos2M3", kRequestSensorRead, true},
               {u"Usb3SonyCmos6M3", kRequestSensorRead, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::to_utf8(c.model));
    TestCamera camera(c.model);
    camera.sim->fail(c.request, 1000);
    EXPECT_EQ(camera.helper->Open(), c.opens);
    EXPECT_FALSE(c.opens && camera.helper->StartSensor(0));
    camera.sim->fail(c.request, 0);
    EXPECT_TRUE(camera.start(0));
  }
}

TEST(Usb3SonyCmos2M3Mono, DropsFramesMadeOfTwo) {
  for (const uint8_t version : {uint8_t{0}, uint8_t{1}}) {
    TestCamera camera(u"Usb3SonyCmos2M3Mono");
    camera.sim->set_board_version(version);
    ASSERT_TRUE(camera.start(0));
    ASSERT_EQ(camera.helper->GrabOne(camera.slot, camera.stop), kGrabFrame);
    camera.sim->tear();
    EXPECT_EQ(camera.helper->GrabOne(camera.slot, camera.stop), version ? kGrabNone : kGrabFrame);
    ASSERT_EQ(camera.helper->GrabOne(camera.slot, camera.stop), kGrabFrame);
    EXPECT_TRUE(std::ranges::equal(camera.slot.samples(), camera.sim->picture(3)));
  }
}

// Binning adds up light, so a binned still needs only a part of the live exposure time. The 36 ms that are set for the
// live picture are rounded to 40 ms, two whole periods of the mains at 50 Hz.
TEST(FpgaCameras, ExposeABinnedStillForLess) {
  const struct {
    const char16_t* model;
    bool skip;
    int part;
  } cases[] = {{u"Usb3SonyCmos2M3", false, 4},    {u"Usb3SonyCmos5M0Mono", false, 2},
               {u"Usb3SonyCmos5M0Mono", true, 1}, {u"Usb3SonyCmos5M0MonoRev2", false, 1},
               {u"Usb3SonyCmos6M3", false, 1},    {u"Usb3CmosA16M2", false, 2}};
  for (const auto& c : cases) {
    TestCamera camera(c.model);
    PLHlperBase& helper = *camera.helper;
    helper.SetSkipMode(c.skip);
    ASSERT_TRUE(camera.start(0));
    helper.put_AutoExpoEnable(false);
    helper.put_Hz(1);
    helper.put_ExpoTime(36000);
    helper.SwitchResolution(1, true);
    EXPECT_NEAR(camera.sim->exposure_us(), 40000 / c.part, 100) << platform::to_utf8(c.model) << c.skip;
    helper.SwitchResolution(0, false);
    EXPECT_NEAR(camera.sim->exposure_us(), 40000, 100);
  }
}

TEST(Usb3SonyCmos12M0, TakesTheSecondFrameForAStill) {
  TestCamera camera(u"Usb3SonyCmos12M0");
  ASSERT_TRUE(camera.start(0));
  ASSERT_EQ(camera.grab(), kGrabFrame);
  EXPECT_EQ(camera.sim->frames_sent(), 1u);
  std::vector<uint8_t> raw(4000 * 3000);
  ASSERT_EQ(camera.helper->GrabStill({.index = 0, .image = raw, .raw = true}), kGrabFrame);
  EXPECT_EQ(camera.sim->frames_sent(), 3u);
  std::vector<uint8_t> sent = camera.sim->picture(3);
  sent.resize(raw.size());
  EXPECT_TRUE(raw == sent);
}

TEST(SonyCameras, TellTheTemperatureOrThatTheyCannot) {
  for (const char16_t* model : {u"Usb3SonyCmos5M0Mono", u"Usb3SonyIspCmos5M0Rev2"}) {
    TestCamera camera(model);
    CEzusb& usb = camera.helper->usb();
    int16_t tenths = 1234;
    EXPECT_EQ(usb.GetTemperature(&tenths), E_FAIL) << "closed";
    EXPECT_EQ(tenths, 1234);
    ASSERT_TRUE(camera.helper->Open());
    EXPECT_EQ(usb.GetTemperature(&tenths), S_OK);
    EXPECT_EQ(tenths, 350);
  }
}

TEST(Usb3SonyIspCmos, ProcessModesReachTheCamera) {
  TestCamera camera(u"Usb3SonyIspCmos3M1");
  ASSERT_TRUE(camera.start(0));
  const Registers r(camera);
  const auto balance_and_matrix = [&] { return std::pair(r.fpga(0xFC00), r.fpga(0xF800)); };
  EXPECT_EQ(camera.helper->put_ProcessMode(1), S_OK);
  EXPECT_EQ(balance_and_matrix(), std::pair(1u, 0u));
  EXPECT_EQ(camera.helper->put_ProcessMode(0), S_OK);
  EXPECT_EQ(balance_and_matrix(), std::pair(1u, 1u));
  EXPECT_EQ(camera.helper->put_ProcessMode(2), E_INVALIDARG);
}

TEST(Usb3SonyIspCmos6M3, OldBoardsReadTheFullPictureUpwards) {
  for (const auto& [version, start] : {std::pair(49, 8u), std::pair(50, 4088u)}) {
    TestCamera camera(u"Usb3SonyIspCmos6M3");
    camera.sim->set_board_version(static_cast<uint8_t>(version));
    ASSERT_TRUE(camera.start(0));
    const Registers r(camera);
    EXPECT_EQ(r.sensor(0x31A0, 2), start);
    camera.helper->usb().put_roi({0, 100, 400, 500});
    ASSERT_EQ(camera.grab(), kGrabFrame);
    EXPECT_EQ(r.sensor(0x31A0, 2), 3988u);
  }
}

}  // namespace
