// Tests USB3 cameras with a CCD, with and without a cooler.
#include <gmock/gmock.h>

#include "camlib/sim/testing_boards.h"

namespace {

uint32_t reg(TestCamera& camera, uint16_t number) {
  return camera.sim->reg(kRequestRead32, number);
}

TEST(Usb3Ccds, TurnExposuresIntoLines) {
  const struct {
    const char16_t* model;
    uint16_t level;
    bool high;
    uint32_t time, line, shutter, frame;
  } cases[] = {
      {u"Usb3CooledCcd1M43", 2, false, 10000, 1830, 1200 - 292, 1200},
      {u"Usb3CooledCcd1M43", 2, false, 60, 1830, 1199, 1200},
      {u"Usb3CooledCcd1M43", 2, true, 3600000000, 1830, 1, 105385574},
      {u"Usb3CooledCcd1M39", 0, false, 3600000000, 2690, 1, 40148700},
      {u"Usb3CooledCcd2M8(USB2.0)", 1, true, 10000, 5426, 1521 - 99, 1521},
      {u"Usb3CooledCcd2M8(USB2.0)", 1, false, 10000, 3386, 1521 - 159, 1521},
      {u"Usb3AfeCcd1M43", 1, false, 10000, 2531, 1200 - 212, 1200},
      {u"Usb3AfeCcd2M8", 0, false, 1000000000, 3386, 1, 15902540},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::to_utf8(c.model) + ", " + std::to_string(c.time));
    TestCamera camera(c.model);
    camera.helper->SetSpeed(c.level, false);
    ASSERT_TRUE(camera.start(0));
    camera.helper->put_AutoExpoEnable(false);
    camera.helper->put_HighBitDepth(c.high);
    ASSERT_EQ(camera.helper->put_ExpoTime(c.time), S_OK);
    EXPECT_EQ(reg(camera, 0x2000), c.line);
    EXPECT_EQ(reg(camera, 0x0075), c.shutter << 14);
    EXPECT_EQ(reg(camera, 0x4000), c.frame);
  }
}

TEST(Usb3Ccds, KnowTheirBoards) {
  const struct {
    const char16_t* model;
    uint8_t variant;
    bool starts;
    uint32_t value;  // value of the register 0x0138, which depends on the board
  } cases[] = {
      {u"Usb3CooledCcd1M39", 0, true, 0xA2A03},    {u"Usb3CooledCcd1M39", 1, true, 0},
      {u"Usb3CooledCcd1M43", 0, true, 0xA3B11},    {u"Usb3CooledCcd1M43", 1, false, 0},
      {u"Usb3AfeCcd1M43Mono", 0, true, 0xA3B11},   {u"Usb3AfeCcd1M43Mono", 1, true, 0xA3614},
      {u"Usb3AfeCcd6M0", 0, true, 0xA2504},        {u"Usb3AfeCcd6M0", 1, true, 0xA2F07},
      {u"Usb3CooledCcd6M0Mono", 0, true, 0xA2003}, {u"Usb3AfeCcd6M0Mono", 0, true, 0xA2F07},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::to_utf8(c.model) + std::to_string(c.variant));
    TestCamera camera(c.model);
    camera.sim->set_variant(c.variant);
    EXPECT_EQ(camera.start(0), c.starts);
    EXPECT_EQ(reg(camera, 0x0138), c.value);
  }
}

TEST(Usb3CooledCcd, CoolsAgainAfterAStop) {
  TestCamera camera(u"Usb3CooledCcd2M8", true);
  PLHlperBase& helper = *camera.helper;
  const auto cooling = [&] { return std::array{reg(camera, 0x2300), reg(camera, 0x2700), reg(camera, 0x2600)}; };
  ASSERT_TRUE(camera.start(0));
  EXPECT_EQ(cooling(), (std::array{100u, 1u, 0u}));
  EXPECT_EQ(helper.put_Fan(2), S_OK);
  EXPECT_EQ(helper.put_Fan(5), E_INVALIDARG);
  helper.put_TECTarget(-50);
  EXPECT_EQ(cooling(), (std::array{30u, 1u, 0xFFCEu}));

  int16_t now = 0, later = 0;
  EXPECT_EQ(helper.usb().GetTemperature(&now), S_OK);
  EXPECT_EQ(helper.usb().GetTemperature(&later), S_OK);
  EXPECT_LT(later, now);

  helper.StopCooling();
  helper.StopSensor();
  EXPECT_EQ(reg(camera, 0x2700), 0u);
  EXPECT_EQ(helper.usb().GetTemperature(&later), E_FAIL);
  ASSERT_TRUE(camera.start(0));
  EXPECT_EQ(cooling(), (std::array{30u, 1u, 0xFFCEu}));
  helper.StopCooling();
  camera.reopen(u"Usb3CooledCcd2M8", true);
  EXPECT_TRUE(camera.helper->tec());
  EXPECT_EQ(camera.helper->fan(), 2);
  EXPECT_EQ(camera.helper->tec_target(), -50);
}

TEST(Usb3AfeCcd, HasNothingToCool) {
  TestCamera camera(u"Usb3AfeCcd2M8");
  ASSERT_TRUE(camera.start(0));
  int16_t tenths = 0;
  char version[16];
  EXPECT_EQ(camera.helper->usb().GetTemperature(&tenths), E_NOTIMPL);
  EXPECT_EQ(camera.helper->put_Fan(1), E_NOTIMPL);
  EXPECT_EQ(camera.helper->get_FpgaVersion(version), E_NOTIMPL);
  EXPECT_EQ(reg(camera, 0x2300) + reg(camera, 0x2700), 0u);
}

TEST(Usb3Ccds, SendPicturesOnDemand) {
  for (const char16_t* model : {u"Usb3CooledCcd1M43", u"Usb3AfeCcd1M43"}) {
    SCOPED_TRACE(platform::to_utf8(model));
    TestCamera camera(model);
    CEzusb& usb = camera.helper->usb();
    ASSERT_TRUE(camera.start(0));
    ASSERT_EQ(camera.grab(), kGrabFrame);
    usb.put_trigger_mode(ZENTRIX_TRIGGER_SOFTWARE);
    usb.ApplyTriggerMode();
    const uint32_t before = camera.sim->frames_sent();
    EXPECT_EQ(usb.SoftTrigger(2), S_OK);
    EXPECT_EQ(camera.grab(), kGrabFrame);
    EXPECT_EQ(camera.grab(), kGrabFrame);
    camera.stop.set();
    EXPECT_EQ(camera.grab(), kGrabStopped) << "no third one";
    EXPECT_EQ(camera.sim->frames_sent(), before + 2);
    camera.stop.reset();
    usb.put_trigger_mode(ZENTRIX_TRIGGER_VIDEO);
    usb.ApplyTriggerMode();
    EXPECT_EQ(camera.grab(), kGrabFrame);
  }
}

TEST(Usb3CooledCcd, HearsItsTriggerInputAlsoWhenItStartsWithIt) {
  TestCamera camera(u"Usb3CooledCcd1M39");
  camera.helper->usb().put_trigger_mode(ZENTRIX_TRIGGER_EXTERNAL);
  ASSERT_TRUE(camera.start(0));
  camera.sim->trigger();
  EXPECT_EQ(camera.grab(), kGrabFrame);
  camera.stop.set();
  EXPECT_EQ(camera.grab(), kGrabStopped);
}

}  // namespace
