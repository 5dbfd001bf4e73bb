// Tests USB2 cameras with a CCD.
#include <gmock/gmock.h>

#include <cstring>

#include "camlib/sim/testing_boards.h"

namespace {

uint32_t fpga(TestCamera& camera, uint16_t number) {
  return camera.sim->reg(kRequestWriteOld, number);
}
uint32_t front_end(TestCamera& camera, uint16_t number) {
  return camera.sim->reg(kRequestFrontEnd, number);
}

TEST(Usb2Ccds, TurnExposuresIntoLines) {
  const struct {
    const char16_t* model;
    uint16_t level;
    uint32_t index, time, shutter, frame;
  } cases[] = {
      {u"Usb2FpgaCcdB1M39Rev2", 1, 0, 10000, 898, 1054}, {u"Usb2FpgaCcdB1M39Rev2", 0, 0, 10000, 1054 - 78, 1054},
      {u"Usb2FpgaCcdB1M39Rev2", 1, 0, 100000, 1, 1562},  {u"Usb2FpgaCcdB1M39Rev3", 0, 0, 10000, 1054 - 134, 1054},
      {u"Usb2FpgaCcdA3M1", 1, 0, 10000, 818 - 125, 818}, {u"Usb2FpgaCcdA3M1", 1, 1, 10000, 252 - 124, 252},
      {u"Usb2FpgaCcdA4M9", 1, 0, 203, 1040 - 1, 1040},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::to_utf8(c.model) + ", " + std::to_string(c.time));
    TestCamera camera(c.model);
    camera.helper->SetSpeed(c.level, false);
    ASSERT_TRUE(camera.start(c.index));
    camera.helper->put_AutoExpoEnable(false);
    ASSERT_EQ(camera.helper->put_ExpoTime(c.time), S_OK);
    EXPECT_EQ(front_end(camera, 0x64), c.shutter << 12);
    EXPECT_EQ(fpga(camera, 1) << 16 | fpga(camera, 0), c.frame);
  }
}

TEST(Usb2Ccds, PutTheFieldsTogether) {
  const struct {
    const char16_t* model;
    uint32_t width, height;
    // For some rows: the row's index among the sent rows, then its index in the picture.
    std::vector<std::array<size_t, 2>> rows;
  } cases[] = {
      {u"Usb2FpgaCcdA3M1", 2048, 1536, {{0, 1}, {1, 3}, {767, 1535}, {768, 0}, {1535, 1534}}},
      {u"Usb2FpgaCcdA4M9", 2560, 1920, {{0, 1}, {959, 1919}, {960, 0}}},
      {u"Usb2FpgaCcdA5M0", 2592, 1944, {{0, 2}, {1, 5}, {648, 0}, {1296, 1}, {1943, 1942}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::to_utf8(c.model));
    TestCamera camera(c.model);
    ASSERT_TRUE(camera.start(0));
    std::vector<uint8_t> sent(c.width * c.height), frame(sent.size());
    for (uint32_t row = 0; row < c.height; row++) memcpy(&sent[row * c.width], &row, sizeof row);
    const GrabRequest request{
        .frame = frame, .packet = camera.helper->info().transfer, .bytes = static_cast<uint32_t>(sent.size())};
    GrabPacket packet{request, 0, request.bytes / request.packet + 1, {}};
    for (; packet.done < packet.count; packet.done++) {
      packet.data = std::span(sent).subspan(size_t{packet.done} * request.packet, packet.expected());
      ASSERT_TRUE(camera.helper->usb().OnGrabPacket(packet));
    }
    for (const auto& [row, place] : c.rows) {
      uint32_t found = 0;
      memcpy(&found, &frame[place * c.width], sizeof found);
      EXPECT_EQ(found, row);
    }
  }
}

TEST(Usb2Ccds, FindTheNextWholeFrameAfterALoss) {
  TestCamera camera(u"Usb2FpgaCcdA3M1");
  ASSERT_TRUE(camera.start(0));
  camera.helper->put_AutoExpoEnable(false);
  for (const bool late : {false, true}) {
    late ? camera.sim->join_late() : camera.sim->cut_packet(1);
    ASSERT_EQ(camera.grab(), kGrabFrame);
    EXPECT_TRUE(std::ranges::equal(camera.slot.samples(), camera.sim->picture(camera.sim->frames_sent()))) << late;
  }
}

TEST(Usb2Ccds, ExposeStillsLongerRatherThanAmplifyThem) {
  const struct {
    const char16_t* model;
    uint32_t time;
    uint16_t gain;
    double seconds;
    uint32_t gain_code;
  } cases[] = {
      {u"Usb2FpgaCcdA3M1", 20000000, 100, 40, 224},
      {u"Usb2FpgaCcdA3M1", 40000000, 200, 60, 467},
      {u"Usb2FpgaCcdA3M1", 40000000, 400, 60, 623},
      {u"Usb2FpgaCcdA5M0", 1000000, 300, 3, 224},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(platform::to_utf8(c.model) + ", " + std::to_string(c.time));
    TestCamera camera(c.model);
    PLHlperBase& helper = *camera.helper;
    ASSERT_TRUE(camera.start(1));
    helper.put_AutoExpoEnable(false);
    ASSERT_EQ(helper.put_ExpoTime(c.time), S_OK);
    ASSERT_EQ(helper.put_ExpoAGain(c.gain), S_OK);
    helper.SwitchResolution(0, true);
    EXPECT_NEAR(camera.sim->exposure_us() / 1e6, c.seconds, 0.001);
    EXPECT_EQ(front_end(camera, 0x05), c.gain_code);
    helper.SwitchResolution(1, false);
    EXPECT_NEAR(camera.sim->exposure_us(), c.time, 200);
  }
}

TEST(Usb2Ccds, DoNotStartWhenTheFrontEndRefusesATable) {
  for (const char16_t* model : {u"Usb2FpgaCcdB1M39Rev2", u"Usb2FpgaCcdB1M39Rev3", u"Usb2FpgaCcdA5M0"}) {
    TestCamera camera(model);
    ASSERT_TRUE(camera.helper->Open());
    camera.sim->fail(kRequestFrontEnd, 1);
    EXPECT_FALSE(camera.helper->StartSensor(0)) << platform::to_utf8(model);
    EXPECT_TRUE(camera.helper->StartSensor(0));
  }
}

TEST(Usb2FpgaCcdB1M39Rev3, ProgramsItselfAnewForSpeedAndDepth) {
  TestCamera camera(u"Usb2FpgaCcdB1M39Rev3");
  ASSERT_TRUE(camera.start(0));
  const auto timing = [&] { return std::array{fpga(camera, 2), fpga(camera, 3), front_end(camera, 0x480) & 0x1FFF}; };
  EXPECT_EQ(timing(), (std::array{474u, 1834u, 1834u}));
  EXPECT_EQ(front_end(camera, 0x22), 0x3C1DAu);
  camera.helper->SetSpeed(0, false);
  EXPECT_EQ(timing(), (std::array{774u, 2134u, 2134u}));
  camera.helper->put_HighBitDepth(true);
  EXPECT_EQ(timing(), (std::array{774u + 1466, 2134u + 1466, 2134u + 1466}));
  EXPECT_EQ(camera.grab(), kGrabFrame);
}

TEST(Usb2FpgaCcdB1M39Rev3, SendsPicturesOnDemand) {
  TestCamera camera(u"Usb2FpgaCcdB1M39Rev3");
  CEzusb& usb = camera.helper->usb();
  usb.put_trigger_mode(ZENTRIX_TRIGGER_SOFTWARE);
  ASSERT_TRUE(camera.start(0));
  EXPECT_EQ(usb.SoftTrigger(2), S_OK);
  EXPECT_EQ(camera.grab(), kGrabFrame);
  EXPECT_EQ(camera.grab(), kGrabFrame);
  camera.stop.set();
  EXPECT_EQ(camera.grab(), kGrabStopped) << "no third one";
  camera.stop.reset();
  usb.put_trigger_mode(ZENTRIX_TRIGGER_VIDEO);
  usb.ApplyTriggerMode();
  EXPECT_EQ(camera.grab(), kGrabFrame);
}

}  // namespace
