// Tests USB3 cameras whose controller writes the sensor's registers.
#include <gmock/gmock.h>

#include "camlib/sim/testing_boards.h"

namespace {

uint32_t reg(TestCamera& camera, uint16_t number) {
  return camera.sim->reg(kRequestWrite, number);
}
void expose(TestCamera& camera, uint32_t time) {
  camera.helper->put_AutoExpoEnable(false);
  ASSERT_EQ(camera.helper->put_ExpoTime(time), S_OK);
}

TEST(Usb3Cmos, LongExposuresMakeLongLinesAlsoAfterARestart) {
  TestCamera camera(u"Usb3CmosB3M1", true);
  const auto line_and_rows = [&] { return std::pair(reg(camera, 0x300C), reg(camera, 0x3012)); };
  for (int start = 0; start < 2; start++) {
    ASSERT_TRUE(camera.start(0));
    expose(camera, 2000000);
    EXPECT_EQ(line_and_rows(), std::pair(2300u, 42608u));
    camera.helper->StopSensor();
  }
  ASSERT_TRUE(camera.start(0));
  EXPECT_EQ(line_and_rows(), std::pair(2300u, 42608u));
  expose(camera, 10000);
  EXPECT_EQ(reg(camera, 0x300C), 1150u);
}

TEST(Usb3Cmos, OneMemberKeepsItsLongLines) {
  for (const auto& [model, line, rows] :
       {std::tuple(u"Usb3CmosA9M8", 4800u, 166u), std::tuple(u"Usb3CmosB9M8", 1200u, 665u)}) {
    TestCamera camera(model);
    camera.helper->SetSkipMode(true);
    ASSERT_TRUE(camera.start(2));
    expose(camera, 2000000);
    EXPECT_EQ(std::pair(reg(camera, 0x300C), reg(camera, 0x3012)), std::pair(4800u, 33333u));
    expose(camera, 10000);
    EXPECT_EQ(std::pair(reg(camera, 0x300C), reg(camera, 0x3012)), std::pair(line, rows));
  }
}

TEST(Usb3Cmos, SomeControllersSendAByteMore) {
  for (const char16_t* model : {u"Usb3CmosA8M5(USB2.0)", u"Usb3CmosB3M1", u"Usb3CmosB13M5", u"Usb3CmosA18M1"}) {
    TestCamera camera(model);
    camera.sim->set_revision(3);
    ASSERT_TRUE(camera.start(0));
    EXPECT_EQ(camera.grab(), kGrabFrame) << platform::to_utf8(model);
  }
}

TEST(Usb3Cmos, RecoverFromAnError) {
  for (const char16_t* model :
       {u"Usb3CmosA3M1", u"Usb3CmosB3M1(USB2.0)", u"Usb3CmosA4M9", u"Usb3CmosB4M9", u"Usb3CmosB8M5",
        u"Usb3CmosA9M8(USB2.0)", u"Usb3CmosA13M5", u"Usb3CmosA18M1", u"Usb3IspCmos18M1"}) {
    SCOPED_TRACE(platform::to_utf8(model));
    TestCamera camera(model);
    CEzusb& usb = camera.helper->usb();
    usb.RecoverFromError(kGrabRecoverable);  // does nothing while the camera is closed
    EXPECT_TRUE(camera.sim->take_trace().empty());
    usb.put_notify_io_error(true);
    camera.helper->SetSpeed(1, false);
    ASSERT_TRUE(camera.start(1));
    expose(camera, 20000);
    camera.helper->put_ExpoAGain(200);
    usb.put_roi({200, 200, 2200, 1600});  // of the models in this loop, only the last one can send just a region
    camera.helper->SendRectsToIsp();
    ASSERT_EQ(camera.grab(), kGrabFrame);
    const SimFrame before = camera.sim->frame();
    camera.sim->fail_reads(1000);
    ASSERT_EQ(camera.grab(), kGrabRecoverable);
    camera.sim->fail_reads(0);
    camera.sim->take_trace();
    usb.RecoverFromError(kGrabRecoverable - 1);
    EXPECT_TRUE(camera.sim->take_trace().empty());
    usb.RecoverFromError(kGrabRecoverable);
    ASSERT_GT(camera.sim->frame().width, 0);
    EXPECT_EQ(camera.helper->GrabOne(camera.slot, camera.stop), kGrabFrame);
    SimFrame after = camera.sim->frame();
    EXPECT_TRUE(!before.look || *after.look == *before.look);
    after.look = before.look;
    EXPECT_TRUE(after == before);
  }
}

TEST(Usb3Cmos, SecondIdsMeanOtherBoards) {
  for (const uint8_t id : {uint8_t{0}, uint8_t{1}}) {
    TestCamera small(u"Usb3CmosA4M9", false, true, id);
    ASSERT_TRUE(small.start(0));
    EXPECT_EQ(reg(small, 0x0A), id ? 0u : 0x8000u);
  }
  TestCamera camera(u"Usb3CmosB13M5", false, true, 1);
  for (uint32_t index = 0; index < 3; index++) {
    ASSERT_TRUE(camera.start(index));
    EXPECT_EQ(camera.grab(), kGrabFrame) << index;
    EXPECT_EQ(reg(camera, 0x301A), 0x001Eu);
    if (index == 0) {
      EXPECT_EQ(camera.sim->reg(kRequestWriteOld, 0), 1022u);
      EXPECT_EQ(reg(camera, 0x0348), 4385u);
    }
    camera.helper->StopSensor();
  }
}

TEST(Usb3CmosA16M2, TurnsExposuresIntoLinesAndEvensOutBinning) {
  TestCamera camera(u"Usb3CmosA16M2");
  const auto shutter_and_frame = [&] {
    return std::pair(reg(camera, 0x1064), reg(camera, 0x4000) << 16 | reg(camera, 0x5000));
  };
  ASSERT_TRUE(camera.start(0));
  expose(camera, 94000);
  EXPECT_EQ(shutter_and_frame(), std::pair(1591u, 3620u));
  expose(camera, 2000000);
  EXPECT_EQ(shutter_and_frame(), std::pair(10u, 43186u));
  camera.helper->put_ExpoAGain(1400);
  EXPECT_EQ(reg(camera, 0x1061), 0x61FFu);
  ASSERT_TRUE(camera.start(1));
  expose(camera, 20000);
  camera.helper->SwitchResolution(0, true);
  EXPECT_NEAR(camera.sim->exposure_us(), 40000, 50);
}

TEST(Usb3CmosA18M1, FollowsTheClockOfItsSensor) {
  for (const char16_t* model : {u"Usb3CmosA18M1", u"Usb3CmosA18M1(USB2.0)"}) {
    for (const uint8_t variant : {uint8_t{0}, uint8_t{1}}) {
      TestCamera camera(model);
      camera.sim->set_variant(variant);
      ASSERT_TRUE(camera.start(0));
      expose(camera, 50000);
      EXPECT_NEAR(camera.sim->exposure_us(), 50000, 300) << platform::to_utf8(model) << int{variant};
      EXPECT_EQ(reg(camera, 0x0342), camera.helper->has(ZENTRIX_FLAG_USB3) ? 9000u * (1 + variant) : 28800u);
    }
  }
}

TEST(Usb3Cmos18M1, TellsItsTemperature) {
  for (const char16_t* model : {u"Usb3CmosA18M1", u"Usb3IspCmos18M1"}) {
    TestCamera camera(model);
    int16_t tenths = 1234;
    EXPECT_EQ(camera.helper->usb().GetTemperature(&tenths), E_FAIL);
    EXPECT_EQ(tenths, 1234);
    ASSERT_TRUE(camera.helper->Open());
    EXPECT_EQ(camera.helper->usb().GetTemperature(&tenths), S_OK);
    EXPECT_EQ(tenths, 392);
  }
}

TEST(Usb3IspCmos18M1, CountsColumnsFromTheRight) {
  TestCamera camera(u"Usb3IspCmos18M1");
  const auto sensor = [&](uint16_t number) { return camera.sim->reg(kRequestWriteOld, number); };
  ASSERT_TRUE(camera.start(0));
  camera.helper->usb().put_roi({0, 0, 100, 100});
  ASSERT_EQ(camera.grab(), kGrabFrame);
  EXPECT_EQ(camera.slot.transferred, (RawRect{0, 0, 360, 320}));
  EXPECT_EQ((std::array{sensor(0x0344), sensor(0x0348), sensor(0x0346), sensor(0x034A), reg(camera, 0xA200)}),
            (std::array{4552u, 4915u, 0u, 327u, 90u}));
}

}  // namespace
