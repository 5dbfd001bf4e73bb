// Tests which values are written to the sensors of USB2 cameras without an FPGA.
#include <gmock/gmock.h>

#include "camlib/sim/testing_boards.h"

namespace {

using Write = std::pair<uint16_t, uint16_t>;

std::vector<Write> sensor_writes(TestCamera& camera) {
  return SimCamera::writes(camera.sim->take_trace(), kRequestWrite);
}

constexpr uint8_t kSecond = 1;  // the second revision of the 13.5 megapixel sensor

struct Setting {
  uint32_t index;
  bool skip;
  uint16_t speed;
  uint32_t time;
  RawRect region{};
};

TEST(Usb2Cmos, WindowsLinesAndExposures) {
  const struct {
    std::u16string_view model;
    uint8_t variant;
    Setting set;
    std::vector<std::pair<uint16_t, uint32_t>> registers;
  } cases[] = {
      {u"Usb2CmosF3M1", 0, {0, true, 5, 94000}, {{9, 1756}, {5, 153}}},
      {u"Usb2CmosF3M1", 0, {0, true, 5, 2000000, {0, 0, 64, 64}}, {{9, 37094}, {10, 0x8002}}},
      {u"Usb2CmosC3M1", 0, {0, true, 5, 94000}, {{9, 1763}, {5, 142}, {6, 25}, {10, 0x8000}}},
      {u"Usb2CmosB3M1", 0, {2, true, 5, 94000, {100, 50, 200, 150}}, {{2, 36 + 3 * 96}, {4, 3 * 108 - 1}, {1, 172}}},
      {u"Usb2CmosB5M0", 0, {0, true, 6, 70000}, {{9, 952}, {17, 0x1001}, {18, 3}, {6, 48}}},
      {u"Usb2CmosE5M0", 0, {2, true, 6, 10000}, {{9, 274}, {34, 3}}},
      {u"Usb2CmosC5M0", 0, {2, true, 6, 2000000}, {{8, 1}, {9, 25768}, {17, 0x1C01}, {5, 600}}},
      {u"Usb2CmosC5M0", 0, {0, true, 6, 70000, {0, 0, 2000, 1000}}, {{9, 1159}, {5, 468}}},
      {u"Usb2CmosB8M0", 0, {0, true, 5, 10000}, {{0x300C, 8500}, {0x0348, 3495}, {0x300A, 2591}}},
      {u"Usb2CmosB8M0", 0, {1, false, 5, 10000}, {{0x300C, 4000}, {0x3012, 120}, {0x3040, 1219}, {0x3016, 546}}},
      {u"Usb2CmosB8M0", 0, {2, true, 5, 2000000}, {{0x300C, 4600}, {0x3012, 41739}, {0x3040, 455}, {0x034A, 2447}}},
      {u"Usb2CmosB9M1", 0, {0, true, 5, 10000, {0, 0, 100, 100}}, {{0x300C, 2224}, {0x0344, 120}, {0x0348, 219}}},
      {u"Usb2CmosC9M8", 0, {0, true, 5, 10000}, {{0x300C, 7608}, {0x3012, 95}}},
      {u"Usb2CmosA8M0", 0, {2, false, 5, 6400}, {{0x300C, 2050}, {0x3012, 75}}},
      {u"Usb2CmosD9M8", 0, {1, false, 5, 10000}, {{0x300C, 4000}, {0x3012, 60}}},
      {u"Usb2CmosB13M5", 0, {0, true, 3, 85000}, {{0x300C, 13000}, {0x3012, 627}, {0x0348, 4383}}},
      {u"Usb2CmosB13M5", 0, {2, true, 5, 2000000}, {{0x300C, 5600}, {0x3012, 34285}}},
      {u"Usb2CmosB13M5",
       kSecond,
       {1, false, 0, 85000},
       {{0x300C, 8400}, {0x3012, 364}, {0x0348, 4383}, {0x3040, 1731}}},
      {u"Usb2CmosA13M5", 0, {0, true, 0, 85000}, {{0x300C, 9300}, {0x3012, 438}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::to_utf8(c.model) + " " + std::to_string(&c - cases));
    TestCamera camera(c.model);
    PLHlperBase& helper = *camera.helper;
    camera.sim->set_variant(c.variant);
    helper.SetSkipMode(c.set.skip);
    ASSERT_TRUE(camera.start(c.set.index));
    helper.put_AutoExpoEnable(false);
    helper.SetSpeed(c.set.speed, false);
    helper.usb().put_roi(c.set.region);
    ASSERT_EQ(helper.put_ExpoTime(c.set.time), S_OK);
    ASSERT_EQ(camera.grab(), kGrabFrame);
    for (const auto& [reg, value] : c.registers) EXPECT_EQ(camera.sim->reg(kRequestWrite, reg), value) << "at " << reg;
  }
}

TEST(Usb2Cmos, GainsOfTheFourColours) {
  const struct {
    std::u16string_view model;
    uint8_t request;
    uint16_t first, step;
    std::array<uint32_t, 4> codes;  // gain codes at 100 %
  } cases[] = {
      {u"Usb2CmosB3M1", kRequestWrite, 43, 1, {271, 271, 271, 271}},
      {u"Usb2CmosB5M0", kRequestWrite, 43, 1, {268, 272, 273, 268}},
      {u"Usb2CmosB9M1", kRequestWrite, 0x3056, 2, {4201, 4215, 4306, 4201}},
      {u"Usb2CmosB9M8", kRequestWrite, 0x3056, 2, {4201, 4215, 8274, 4201}},
      {u"Usb2CmosA8M0", kRequestWrite, 0x3056, 2, {4201, 4216, 4306, 4201}},
      {u"Usb2CmosB13M5", kRequestWrite, 0x3056, 2, {4201, 8271, 8273, 4201}},
      {u"Usb2CmosA0M3", kRequestWrite, 43, 1, {40, 58, 52, 40}},
      {u"Usb2CmosA1M3", 0x13, 43, 1, {44, 62, 60, 44}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::to_utf8(c.model));
    TestCamera camera(c.model);
    ASSERT_TRUE(camera.start(0));
    ASSERT_EQ(camera.helper->put_ExpoAGain(100), S_OK);
    for (uint16_t i = 0; i < 4; i++)
      EXPECT_EQ(camera.sim->reg(c.request, c.first + i * c.step), c.codes[i]) << "colour " << i;
  }
}

TEST(Usb2Cmos13M5, SecondRevisionSendsEverySizeAndAStillAfterAnEmptyOne) {
  for (const std::u16string_view name : {u"Usb2CmosB13M5", u"Usb2CmosA13M5"}) {
    TestCamera camera(name);
    PLHlperBase& helper = *camera.helper;
    camera.sim->set_variant(kSecond);
    std::vector<uint8_t> raw(helper.info().max_frame);
    for (uint32_t index = 0; index < 3; index++) {
      helper.SetSkipMode(index == 1);
      ASSERT_TRUE(camera.start(index));
      ASSERT_EQ(camera.grab(), kGrabFrame);
      helper.SetSkipMode(index == 2);
      ASSERT_EQ(camera.grab(), kGrabFrame);
      EXPECT_EQ(camera.sim->frame().row, index == 0 ? 0 : index == 1 ? 1 : 4);
      const uint32_t before = camera.sim->frames_sent();
      const uint32_t still = 2 - index;
      helper.SwitchResolution(still, true);
      ASSERT_EQ(helper.GrabStill({.index = still, .image = raw, .raw = true}), kGrabFrame);
      EXPECT_EQ(camera.sim->frames_sent(), before + 2);
      EXPECT_EQ(raw[0], before + 2) << "the number of the frame";
      helper.SwitchResolution(index, false);
      ASSERT_EQ(camera.grab(), kGrabFrame);
      helper.StopSensor();
    }
  }
}

TEST(Usb2Cmos, ASensorThatIsNotThereFailsTheStart) {
  for (const std::u16string_view name : {u"Usb2CmosA0M3", u"Usb2CmosB13M5"}) {
    TestCamera camera(name);
    camera.sim->fail(kRequestRead, 1000);
    EXPECT_FALSE(camera.start(0));
    camera.sim->fail(kRequestRead, 0);
    EXPECT_TRUE(camera.start(0));
  }
}

TEST(Usb2CmosE1M2, SlowsItsClockDownForTheLongestExposures) {
  TestCamera camera(u"Usb2CmosE1M2");
  PLHlperBase& helper = *camera.helper;
  const auto reg = [&](uint16_t number) { return camera.sim->reg(kRequestWrite, number); };
  helper.SetSpeed(0, false);
  ASSERT_TRUE(camera.start(0));
  helper.put_AutoExpoEnable(false);
  const struct {
    uint32_t time, multiplier, line, lines;
  } steps[] = {{5000000, 40, 2300, 65217},
               {6000000, 40, 0xFFFE, 2746},
               {90000000, 32, 0xFFFE, 7324},
               {800000000, 32, 0xFFFE, 65106},
               {10000, 40, 2300, 130}};
  for (const auto& step : steps) {
    ASSERT_EQ(helper.put_ExpoTime(step.time), S_OK);
    EXPECT_EQ(reg(0x3030), step.multiplier) << step.time;
    EXPECT_EQ(reg(0x300C), step.line) << step.time;
    EXPECT_EQ(reg(0x3012), step.lines) << step.time;
    EXPECT_EQ(reg(0x301A), 0x10DEu) << "runs";
  }
}

TEST(Usb2CmosE1M2, GainLeavesTheOtherBitsOfItsRegisters) {
  TestCamera camera(u"Usb2CmosE1M2");
  PLHlperBase& helper = *camera.helper;
  ASSERT_TRUE(camera.start(0));
  auto& usb = dynamic_cast<CEzusbCmos&>(helper.usb());
  usb.bFX2WriteSensor(0x30B0, 0xFFFF);
  usb.bFX2WriteSensor(0x3EE4, 0xFFFF);
  ASSERT_EQ(helper.put_ExpoAGain(450), S_OK);
  EXPECT_EQ(camera.sim->reg(kRequestWrite, 0x30B0), 0xFFEFu);
  EXPECT_EQ(camera.sim->reg(kRequestWrite, 0x3EE4), 0xFEFFu);
  camera.sim->fail(kRequestRead, 1);
  ASSERT_EQ(helper.put_ExpoAGain(1000), S_OK);
  EXPECT_EQ(camera.sim->reg(kRequestWrite, 0x30B0), 0xFFEFu) << "nothing is written over what could not be read";
}

TEST(Usb2CmosA1M9, HalfSizeCanBeAPartOfTheFullPicture) {
  TestCamera camera(u"Usb2CmosA1M9");
  PLHlperBase& helper = *camera.helper;
  ASSERT_TRUE(camera.start(1));
  EXPECT_EQ(helper.put_RoiMode(1, 900, 31), S_OK);
  int on = 0, x = 0, y = 0;
  EXPECT_EQ(helper.get_RoiMode(&on, &x, &y), S_OK);
  EXPECT_EQ(on, 1);
  EXPECT_EQ(x, 800);
  EXPECT_EQ(y, 30) << "the pattern of the colours stays";
  EXPECT_EQ(camera.sim->reg(kRequestWrite, 34), 0x11u) << "not before the next start";
  helper.StopSensor();
  ASSERT_TRUE(camera.start(1));
  ASSERT_EQ(camera.grab(), kGrabFrame);
  const SimFrame sent = camera.sim->frame();
  EXPECT_EQ((RawRect{sent.left, sent.top, sent.left + sent.width, sent.top + sent.height}),
            (RawRect{800, 30, 1600, 630}));
  EXPECT_EQ(sent.full_width, 1600);
}

TEST(Usb2CmosA5M0, HasTwoProductIds) {
  for (const uint16_t product : {0x6510, 0x6512}) {
    const ModelTableEntry* row = find_model({u"", kCameraVendorId, product});
    ASSERT_TRUE(row);
    EXPECT_EQ(std::u16string_view(row->model.name), u"Usb2CmosA5M0");
  }
}

TEST(Usb2CmosF3M1, FirstStartAsTheSensorWantsIt) {
  TestCamera camera(u"Usb2CmosF3M1", false, false);
  ASSERT_TRUE(camera.start(1));
  ASSERT_EQ(camera.grab(), kGrabFrame);
  const std::vector<Write> expected = {{10, 0x8000}, {13, 1},    {13, 0},    {1, 21},      {2, 33},   {32, 0},
                                       {30, 0x8040}, {78, 48},   {73, 0},    {1, 20},      {2, 32},   {3, 1535},
                                       {4, 2047},    {34, 0x11}, {35, 0x11}, {10, 0x8000}, {5, 81},   {6, 50},
                                       {9, 2507},    {9, 2507},  {43, 271},  {44, 271},    {45, 271}, {46, 271}};
  EXPECT_EQ(sensor_writes(camera), expected);
  camera.helper->StopSensor();
  const auto trace = camera.sim->take_trace();
  ASSERT_EQ(trace.size(), 3u);
  EXPECT_EQ(trace[0], (SimRequest{kRequestWrite, 1, 13, 1}));
  EXPECT_EQ(trace[1], (SimRequest{kRequestControl, 0, kControlIndex, 0}));
  EXPECT_EQ(trace[2].request, kRequestClosed);
}

TEST(Usb2CmosF3M1, SpeedAndRegionWaitForTheNextFrame) {
  TestCamera camera(u"Usb2CmosF3M1");
  PLHlperBase& helper = *camera.helper;
  ASSERT_TRUE(camera.start(0));
  camera.sim->take_trace();
  helper.SetSpeed(2, false);
  EXPECT_TRUE(helper.usb().put_roi({102, 50, 302, 250}));
  EXPECT_TRUE(camera.sim->take_trace().empty());
  ASSERT_EQ(camera.grab(), kGrabFrame);
  EXPECT_EQ(camera.sim->reg(kRequestWrite, 10), 0x8001u);
  const SimFrame sent = camera.sim->frame();
  EXPECT_EQ(sent.left, 102);
  EXPECT_EQ(sent.top, 50);
  EXPECT_EQ(camera.slot.wanted, (RawRect{102, 50, 302, 250}));
  EXPECT_EQ(camera.slot.transferred, camera.slot.wanted);
  EXPECT_EQ(camera.slot.bytes, 200u * 200u);
}

TEST(Usb2CmosF3M1, AStillOfTheLiveSizeIsWholeInSpiteOfARegion) {
  TestCamera camera(u"Usb2CmosF3M1");
  PLHlperBase& helper = *camera.helper;
  ASSERT_TRUE(camera.start(1));
  helper.usb().put_roi({100, 100, 200, 200});
  ASSERT_EQ(camera.grab(), kGrabFrame);
  std::vector<uint8_t> raw(1024 * 768);
  ASSERT_EQ(helper.GrabStill({.index = 1, .image = raw, .raw = true}), kGrabFrame);
  EXPECT_EQ(raw, camera.sim->picture(camera.sim->frames_sent()));
  ASSERT_EQ(camera.grab(), kGrabFrame);
  EXPECT_EQ(camera.slot.bytes, 100u * 100u);
}

TEST(Usb2CmosE1M2, FramesTellTheGainThatTheSensorHas) {
  TestCamera camera(u"Usb2CmosE1M2");
  ASSERT_TRUE(camera.start(0));
  for (const auto& [wanted, given] : {std::pair(190, 125), {399, 250}, {1000, 1000}}) {
    ASSERT_EQ(camera.helper->put_ExpoAGain(static_cast<uint16_t>(wanted)), S_OK);
    ASSERT_EQ(camera.grab(), kGrabFrame);
    EXPECT_EQ(camera.slot.exposed.gain, given) << wanted;
  }
}

TEST(Usb2CmosF3M1Rev2, OnePictureForEachTrigger) {
  TestCamera camera(u"Usb2CmosF3M1Rev2");
  PLHlperBase& helper = *camera.helper;
  helper.usb().put_trigger_mode(ZENTRIX_TRIGGER_SOFTWARE);
  ASSERT_TRUE(camera.start(1));
  EXPECT_EQ(camera.sim->reg(kRequestWrite, 30), 0x8740u);
  EXPECT_EQ(helper.usb().SoftTrigger(0), S_OK);
  EXPECT_EQ(camera.sim->frames_sent(), 0u);
  EXPECT_EQ(helper.usb().SoftTrigger(5), S_OK);
  EXPECT_EQ(camera.grab(), kGrabFrame);
  camera.stop.set();
  EXPECT_EQ(camera.grab(), kGrabStopped) << "no second one";
  helper.usb().put_trigger_mode(ZENTRIX_TRIGGER_EXTERNAL);
  camera.sim->take_trace();
  EXPECT_EQ(helper.usb().SoftTrigger(1), S_FALSE);
  EXPECT_TRUE(camera.sim->take_trace().empty());
  helper.usb().ApplyTriggerMode();
  EXPECT_THAT(SimCamera::writes(camera.sim->take_trace(), kRequestWrite), testing::Contains(testing::Pair(43, 271)))
      << "the gain, after the sensor's reset";
}

}  // namespace
