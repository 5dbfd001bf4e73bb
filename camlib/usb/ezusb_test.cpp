#include "camlib/usb/ezusb.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <thread>

#include "camlib/sim/sim_camera.h"
#include "platform/bytes.h"

namespace {

using testing::ElementsAre;
using testing::Pair;

class Transport : public CEzusbCmos {
 public:
  Transport(const SimCamera& camera, uint32_t transfer_bytes) : CEzusbCmos(transfer_bytes, 2, nullptr, camera.id()) {}
  bool OnGrabPacket(const GrabPacket& packet) override {
    lengths.push_back(static_cast<uint32_t>(packet.data.size()));
    return CEzusb::OnGrabPacket(packet);
  }
  std::vector<uint32_t> lengths;
};

class EzusbTest : public testing::Test {
 protected:
  void TearDown() override { sim_remove_all(); }
  // Starts a stream with 1024 x 768 pixels (mode 1) or 680 x 510 pixels (mode 2).
  void start(Transport& usb, int mode = 1) {
    const int k = mode + 1;
    usb.bFX2WriteSensor(13, 0);
    usb.bFX2WriteSensor(3, static_cast<uint16_t>((mode == 2 ? 510 : 768) * k - 1));
    usb.bFX2WriteSensor(4, static_cast<uint16_t>((mode == 2 ? 680 : 1024) * k - 1));
    usb.bFX2WriteSensor(34, static_cast<uint16_t>(mode * 0x11));
    usb.bFX2WriteSensor(9, 2000);
    usb.bFX2WriteSensor(43, 271);
    usb.WriteControl(3);
  }
  int grab(Transport& usb, uint32_t bytes, uint32_t packet, int64_t timeout_ms = 5000) {
    frame.resize(bytes);
    return usb.Grab({.frame = frame, .stop = &stop, .packet = packet, .bytes = bytes, .timeout_ms = timeout_ms});
  }

  std::shared_ptr<SimCamera> camera = sim_plug(u"Usb2CmosF3M1");
  platform::Event stop{true};
  std::vector<uint8_t> frame;
};

constexpr uint32_t kHalf = 1024 * 768, kPacket = 131072;

TEST_F(EzusbTest, AFrameEndsWithAShortPacket) {
  struct {
    int mode;
    uint32_t bytes, packet;
    size_t packets;
    uint32_t last;
  } const cases[] = {{1, kHalf, kPacket, 7, 0}, {2, 680 * 510, 87040, 4, 85680}};
  for (const auto& c : cases) {
    Transport usb(*camera, 0x40000);
    ASSERT_TRUE(usb.Open(true));
    start(usb, c.mode);
    ASSERT_EQ(grab(usb, c.bytes, c.packet), kGrabFrame);
    EXPECT_EQ(usb.lengths.size(), c.packets);
    EXPECT_EQ(usb.lengths.back(), c.last);
    EXPECT_EQ(frame, camera->picture(camera->frames_sent()));
  }
}

TEST_F(EzusbTest, WhatMayHappenWhileGrabbing) {
  struct Case {
    const char* what;
    std::function<void(SimCamera&, platform::Event&)> happens;
    int result, next;
  } const cases[] = {
      {"a packet is short", [](auto& c, auto&) { c.cut_packet(1); }, kGrabFrame, kGrabFrame},
      {"two frames are cut", [](auto& c, auto&) { c.cut_packet(2); }, kGrabNone, kGrabFrame},
      {"joined in mid-frame", [](auto& c, auto&) { c.join_late(); }, kGrabFrame, kGrabFrame},
      {"no frame comes", [](auto& c, auto&) { c.silence(true); }, kGrabNone, kGrabFailed},
      {"a read fails", [](auto& c, auto&) { c.fail_reads(1); }, kGrabNone, kGrabFrame},
      {"reads keep failing", [](auto& c, auto&) { c.fail_reads(1000); }, kGrabNone, kGrabNone},
      {"unplugged", [](auto& c, auto&) { c.unplug(); }, kGrabGone, kGrabGone},
      {"stopped",
       [](auto& c, auto& stop) {
         c.silence(true);
         stop.set();
       },
       kGrabStopped, kGrabStopped},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    camera = sim_plug(u"Usb2CmosF3M1");
    stop.reset();
    Transport usb(*camera, kPacket);
    ASSERT_TRUE(usb.Open(true));
    start(usb);
    ASSERT_EQ(grab(usb, kHalf, kPacket), kGrabFrame);
    c.happens(*camera, stop);
    EXPECT_EQ(grab(usb, kHalf, kPacket, 300), c.result);
    EXPECT_EQ(grab(usb, kHalf, kPacket, 300), c.next);
    if (c.result == kGrabFrame) {
      EXPECT_EQ(frame, camera->picture(camera->frames_sent()));
    }
  }
}

TEST_F(EzusbTest, AnErrorThatStaysEndsTheStreamOrAsksForRecovery) {
  struct Recovering : Transport {
    explicit Recovering(const SimCamera& c) : Transport(c, kPacket) { can_recover_ = true; }
  } usb(*camera);
  for (const bool notify : {false, true}) {
    ASSERT_TRUE(usb.Open(true));
    usb.put_notify_io_error(notify);
    start(usb);
    camera->fail_reads(1000);
    int result;
    for (int i = 0; (result = grab(usb, kHalf, kPacket)) == kGrabNone; i++) ASSERT_LT(i, 10);
    EXPECT_EQ(result, notify ? kGrabRecoverable : kGrabFailed);
    camera->fail_reads(0);
  }
  EXPECT_EQ(grab(usb, kHalf, kPacket), kGrabFrame);
}

TEST_F(EzusbTest, ErrorsThatComeNowAndThenNeverEndTheStream) {
  Transport usb(*camera, kPacket);
  ASSERT_TRUE(usb.Open(true));
  start(usb);
  for (int error = 1; error <= 8; error++) {
    camera->fail_reads(1);
    EXPECT_EQ(grab(usb, kHalf, kPacket), kGrabNone) << error;
    EXPECT_EQ(grab(usb, kHalf, kPacket), kGrabFrame) << error;
  }
}

TEST_F(EzusbTest, RefusesWhatDoesNotFit) {
  Transport usb(*camera, kPacket);
  EXPECT_EQ(grab(usb, kHalf, kPacket), kGrabFailed) << "not open";
  ASSERT_TRUE(usb.Open(true));
  start(usb);
  EXPECT_EQ(grab(usb, kHalf, 0), kGrabFailed);
  EXPECT_EQ(grab(usb, kHalf, kPacket + 1), kGrabFailed);
  frame.resize(kHalf - 1);
  EXPECT_EQ(usb.Grab({.frame = frame, .packet = kPacket, .bytes = kHalf}), kGrabFailed);
}

TEST_F(EzusbTest, OpensOnlyWhatAnswersLikeACamera) {
  Transport usb(*camera, kPacket);
  camera->wrong_answer(1);
  EXPECT_FALSE(usb.Open(true));
  EXPECT_TRUE(usb.Open(true)) << "the failed one was closed";
  usb.Close();
  camera->fail(kRequestSession, 3);
  EXPECT_TRUE(usb.Open(true)) << "it may take a moment";
  usb.Close();
  camera->fail(kRequestSession, 100);
  EXPECT_FALSE(usb.Open(true));
  EXPECT_FALSE(Transport(*sim_plug(u"Usb2CmosF3M1Rev2"), 0).VendorOrClassRequest({})) << "closed";
}

TEST_F(EzusbTest, CommandsAsTheyArrive) {
  CEzusbCmos usb(kPacket, 1, nullptr, camera->id());
  ASSERT_TRUE(usb.Open(false));
  const auto trace_of = [&](auto command) {
    camera->take_trace();
    command();
    return camera->take_trace();
  };
  const auto arrived = [](uint8_t request, uint16_t value, uint16_t index, uint32_t length) {
    return SimRequest{request, value, index, length};
  };
  EXPECT_THAT(trace_of([&] { usb.bFX2WriteFPGAV2(0xA200, 480); }), ElementsAre(arrived(0x0B, 480, 0xA200, 1)));
  EXPECT_THAT(trace_of([&] { usb.bFX3WriteSonySPI(0x352, 0x3C); }), ElementsAre(arrived(0x0B, 0x523C, 0x1003, 1)));
  EXPECT_THAT(trace_of([&] { usb.bFX3WritePanasSPI(0x0161, 0x6100); }),
              ElementsAre(arrived(0x0B, 0x6100, 0x1061, 1), arrived(0x0B, 0x6100, 0x1101, 1)));
  EXPECT_THAT(trace_of([&] { usb.ST4Pulse(3, 1000); }), ElementsAre(arrived(0x85, 33, 10, 0)));
  EXPECT_THAT(trace_of([&] { EXPECT_EQ(usb.ST4Pulse(5, 1000), E_FAIL); }), ElementsAre()) << "0x87 is no pulse";
  EXPECT_THAT(trace_of([&] { usb.IspSetGamma(std::vector<uint16_t>(4096)); }),
              ElementsAre(arrived(0xD9, 0, 0x2200, 2048), arrived(0xD9, 0, 0x2400, 2048),
                          arrived(0xD9, 0, 0x2600, 2048), arrived(0xD9, 0, 0x2800, 2048)));
  EXPECT_THAT(trace_of([&] { usb.IspSetAERect(8, 100, 20, 50); }),
              ElementsAre(arrived(0x0B, 2, 0x7200, 1), arrived(0x0B, 20, 0x7400, 1), arrived(0x0B, 25, 0x7600, 1),
                          arrived(0x0B, 50, 0x7800, 1)));
  usb.WriteReg24(0xABC, 0x9ABCDEF);
  EXPECT_EQ(camera->reg(kRequestFrontEnd, 0xABC), 0x9ABCDEFu);
}

TEST_F(EzusbTest, TwoPartWritesStayWhole) {
  CEzusb usb(kPacket, 1, nullptr, camera->id());
  ASSERT_TRUE(usb.Open(false));
  camera->take_trace();
  std::vector<std::thread> threads;
  for (uint16_t reg : {1, 2})
    threads.emplace_back([&, reg] {
      for (uint32_t i = 0; i < 10000; i++) usb.bFX3WriteAD9928(reg, i << 16 | i);
    });
  for (std::thread& t : threads) t.join();
  const auto trace = camera->take_trace();
  ASSERT_EQ(trace.size(), 40000u);
  for (size_t i = 0; i < trace.size(); i += 2) {
    ASSERT_EQ(trace[i].request, kRequestWriteOld);
    ASSERT_EQ(trace[i + 1], (SimRequest{kRequestWriteLow, trace[i].value, trace[i].index, 1}));
  }
}

TEST_F(EzusbTest, DataBlockIsReadInPieces) {
  CEzusb usb(kPacket, 1, nullptr, camera->id());
  ASSERT_TRUE(usb.Open(false));
  const struct {
    uint32_t length;
    size_t read;
  } cases[] = {{100, 132}, {8170, 8192}, {8192, 8192}, {0, 0}, {8193, 0}, {0xFFFFFFFF, 0}};
  for (const auto& [length, read] : cases) {
    std::vector<uint8_t> block(9000);
    for (size_t i = 0; i < block.size(); i++) block[i] = static_cast<uint8_t>(i * 31 >> 3);
    platform::ByteWriter head;
    head.u32(length);
    std::ranges::copy(head.data(), block.begin());
    camera->set_data_block(block);
    block.resize(read);
    EXPECT_EQ(usb.ReadDataBlock(), block) << length;
  }
}

TEST(CropFrame, KeepsThePartAndWhatLiesBehind) {
  for (const int bytes : {1, 2}) {
    std::vector<uint8_t> frame(static_cast<size_t>(10 * 6 * bytes));
    for (size_t i = 0; i < frame.size(); i++) frame[i] = static_cast<uint8_t>(i);
    std::vector<uint8_t> expected;
    for (int y = 1; y < 4; y++)
      expected.insert(expected.end(), frame.begin() + (y * 10 + 2) * bytes, frame.begin() + (y * 10 + 9) * bytes);
    for (uint8_t t : {251, 252, 253}) frame.push_back(t), expected.push_back(t);
    frame.resize(crop_frame_in_place(frame, 10, 6, {2, 1, 9, 4}, bytes, 48));
    EXPECT_EQ(frame, expected);
    EXPECT_EQ(crop_frame_in_place(frame, 10, 6, {2, 1, 9, 4}, bytes, 0), 0u) << "shorter than it says";
  }
}

}  // namespace
