// Tests how RTP packets become units of a video, and how units become frames.
#include <gmock/gmock.h>

#include <memory>

#include "netcam/n2f/rtp_ring.h"
#include "netcam/n2f/testing_n2f.h"

namespace quorlan::testing {
namespace {

using ::testing::ElementsAre;

bool parse(RtpPacketBuf& buffer, const Bytes& packet, RtpFormat& format) {
  std::ranges::copy(packet, buffer.room().begin());
  buffer.received = static_cast<uint16_t>(packet.size());
  return buffer.Parse(format);
}

std::string repeated(const std::string& text, int times) {
  std::string all;
  while (times--) all += text;
  return all;
}

TEST(RtpPacket, PayloadsBecomeUnitsWithStartCodes) {
  struct {
    uint32_t codec;
    Bytes packet;
    std::string units;  // the expected units, or empty if the packet must be refused
    bool key = false;
    uint32_t errors = 0;
  } cases[] = {
      {kH264, rtp(1, "41 AA"), "00000001 41AA"},
      {kH264, rtp(1, "7C 85 AA"), "00000001 65AA", true},
      {kH264, rtp(1, "7C 45 BB"), "BB", true},
      {kH264, rtp(1, "78 0002 67AA 0002 68BB"), "00000001 67AA 00000001 68BB", true},
      {kH264, rtp(1, "78 0002 09F0 0002 65BB"), "00000001 09F0 00000001 65BB", true},
      // This packet contains as many units as a packet of the greatest length can hold.
      {kH264, rtp(1, "78" + repeated("0001 0C", 507)), repeated("00000001 0C", 507)},
      {kH264, rtp(1, "7C 85"), "", false, 1},
      {kH264, rtp(1, "78 0003 67AA"), "", false, 1},
      {kH264, rtp(1, "78 0002 67AA 0000"), "", false, 1},
      {kH264, rtp(1, "78 0002 67AA 00"), "", false, 1},
      {kH264, rtp(1, "7A 0000 0002 67AA"), "", false, 1},
      // The first packet has a contributing source, a header extension and padding. In each of the next three packets,
      // one of these is longer than the packet.
      {kH264, from_hex("B1 60 0001 00000000 00000000 11111111 BEDE0001 22222222 41AA 000003"), "00000001 41AA"},
      {kH264, from_hex("8F 60 0001 00000000 00000000 41"), ""},
      {kH264, from_hex("90 60 0001 00000000 00000000 BEDEFFFF 41"), ""},
      {kH264, from_hex("A0 60 0001 00000000 00000000 41FF"), ""},
      {kH264, from_hex("40 60 0001 00000000 00000000 41AA"), ""},
      {kH264, from_hex("80 61 0001 00000000 00000000 41AA"), ""},  // the packet has another payload type than the video
      {kH265, rtp(1, "0201 AA"), "00000001 0201AA"},
      {kH265, rtp(1, "6201 93 AA"), "00000001 2601AA", true},
      {kH265, rtp(1, "6201 41 BB"), "BB"},
      {kH265, rtp(1, "6001 0003 4001AA 0003 4201BB"), "00000001 4001AA 00000001 4201BB", true},
      {kH265, rtp(1, "6201 93"), "", false, 1},
      {kH265, rtp(1, "6401 0000 AA"), "", false, 1},
  };
  const auto buffer = std::make_unique<RtpPacketBuf>();
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    RtpFormat format;
    format.SetPayloadCodec(96, c.codec);
    ASSERT_EQ(parse(*buffer, c.packet, format), !c.units.empty());
    EXPECT_EQ(format.errors, c.errors);
    if (c.units.empty()) continue;
    EXPECT_EQ(Bytes(buffer->data, buffer->data + buffer->length), from_hex(c.units));
    EXPECT_EQ(buffer->key, c.key);
  }
}

TEST(Sps, TellsTheSizeInWholeBlocks) {
  const std::pair<std::string, PictureSize> cases[] = {
      {kSps.substr(3), {640, 480}},
      {"000001" + kSps, {640, 480}},
      {"00000001 67 640028ACD940780227E5C044000003000400000300C83C60C658", {1920, 1088}},
      // The parameter set contains scaling lists and offsets.
      {"640028AD843FFFC22132FFFFFFFFFFFFFFFD46468E8078022640", {1920, 1088}},
      {"42C01EDA02", {}},            // the set is too short
      {"42C01EDA 00020010 F6", {}},  // the picture is wider than 65535
      {"42C01E 00000000 00", {}},
  };
  for (const auto& [sps, size] : cases) EXPECT_EQ(ReadSpsSize(from_hex(sps)), size) << sps;
}

class Ring : public ::testing::Test {
 protected:
  Ring() { format_.SetPayloadCodec(96, kH264); }
  void put(int sequence, const std::string& payload, bool marker = false) {
    RtpPacketBuf* const buffer = pool_.Pop();
    ASSERT_TRUE(buffer && parse(*buffer, rtp(sequence, payload, marker), format_));
    ring_.Put(buffer, now_);
  }
  // Sends frames that have a single packet each. The packet ends with the low byte of the frame's number. Every
  // hundredth frame is a key frame.
  void put_frames(int first, int end) {
    for (int n = first; n < end; ++n) {
      char payload[8];
      snprintf(payload, sizeof payload, "%s80%02X", n % 100 ? "41" : "65", n & 255);
      put(n, payload, true);
    }
  }
  size_t delivered() { return listener_->frames().size(); }

  const usys_smartptr<Listener> listener_ = make_counted<Listener>();
  CPtrQue pool_{0, 4200};
  RtpFormat format_;
  CRtpDataRing ring_{pool_, format_, *listener_};
  uint64_t now_ = 1000;  // the present time in ms
};

TEST_F(Ring, PutsPacketsInOrderAcrossTheWrap) {
  put(65534, kSps);
  put(65535, "7C 85 01");
  put(1, "7C 45 03", true);
  put(0, "7C 05 02");
  put(65535, "7C 85 01");  // this packet comes a second time
  put(2, "41 04", true);
  const auto frames = listener_->frames();
  ASSERT_EQ(frames.size(), 2u);
  EXPECT_EQ(frames[0].bytes, from_hex("00000001" + kSps + "00000001 65 01 02 03"));
  const FrameInfo& info = frames[0].info;
  EXPECT_THAT((std::array<size_t, 6>{info.key, info.width, info.height, info.timestamp, info.packets, info.bytes}),
              ElementsAre(1, 640, 480, 3600, 4, frames[0].bytes.size()));
  EXPECT_FALSE(frames[1].info.key);
  EXPECT_EQ(ring_.held(), 0u);
}

TEST_F(Ring, BeginsWithAWholeKeyFrameWhateverStandsInFrontOfIt) {
  format_.sets.sps.store(from_hex("67 AA"));
  format_.sets.pps.store(from_hex("68 BB"));
  put(1, "7C 05 01");     // the stream begins in the middle of a key frame, which can't be decoded
  put(2, "65 40", true);  // another slice of that key frame, with which decoding can't begin either
  put(3, "09 F0");
  put(4, "41 80", true);
  put(5, "09 F0");
  put(6, "06 01");
  put(7, "68 CC", true);  // the packet is marked as the end of a frame, but contains only a parameter set
  put(8, "65 80", true);
  put(9, "09 F0");
  put(10, "41 80", true);
  const auto frames = listener_->frames();
  ASSERT_EQ(frames.size(), 2u);
  EXPECT_EQ(frames[0].bytes, from_hex("00000001 09F0 00000001 0601 00000001 68CC 00000001 6580"));
  EXPECT_EQ(frames[0].sets, from_hex("00000001 67AA 00000001 68BB"));
  EXPECT_TRUE(frames[1].sets.empty());
}

TEST_F(Ring, PacketsThatHoldNothingLeaveNoGap) {
  put(1, "7C 85 80");
  put(2, "1E 01");  // a unit of an undefined kind, which is ignored
  Bytes padding = rtp(3, "00 00 03");
  padding[0] |= 0x20;
  RtpPacketBuf* const buffer = pool_.Pop();
  ASSERT_TRUE(parse(*buffer, padding, format_));
  ring_.Put(buffer, now_);
  put(4, "7C 45", true);
  put(6, "7C 41 02", true);
  put(5, "7C 81 01");  // this late packet completes the frame, which is delivered at once
  const auto frames = listener_->frames();
  ASSERT_EQ(frames.size(), 2u);
  EXPECT_EQ(frames[0].bytes, from_hex("00000001 65 80"));
  EXPECT_EQ(frames[1].bytes, from_hex("00000001 61 01 02"));
}

TEST_F(Ring, GoesOnWithTheNextKeyFrameAfterAGap) {
  put_frames(0, 10);
  put_frames(11, 522);
  EXPECT_EQ(delivered(), 10u);  // the ring still waits for the missing packet
  put_frames(522, 523);
  EXPECT_EQ(delivered(), 10u + 423);
  EXPECT_EQ(listener_->frames()[10].bytes.back(), 100);
  put_frames(400, 401);    // this packet comes too late and is ignored
  put_frames(1200, 1201);  // packet 1200 isn't delivered yet, since the ring waits for the packets before it
  EXPECT_EQ(delivered(), 433u);
  put_frames(30'000, 30'002);  // the numbers jump, so the sender has started to count anew
  put_frames(20'000, 20'002);
  EXPECT_EQ(delivered(), 437u);
  EXPECT_EQ(ring_.held(), 0u);
}

TEST_F(Ring, WaitsForAMissingPacketNoLongerThanATenthOfASecond) {
  put_frames(0, 10);
  put_frames(11, 12);
  now_ += 99;
  put_frames(12, 13);
  put_frames(10, 11);  // this packet comes just in time
  EXPECT_EQ(delivered(), 13u);
  put_frames(14, 20);  // packets 13 and 20 are missing
  put_frames(21, 100);
  now_ += 100;
  put_frames(100, 101);
  EXPECT_EQ(delivered(), 14u);
  EXPECT_TRUE(listener_->frames().back().info.key);
  put_frames(101, 103);
  EXPECT_EQ(delivered(), 16u);
}

TEST_F(Ring, DropsAFrameThatNeverEnds) {
  // The frame never ends, and has far more packets than the pool has buffers. It must be dropped, so that the next
  // frames can come.
  for (int n = 0; n < 20'000; ++n) put(n, kSps);
  put_frames(20'000, 20'002);
  EXPECT_EQ(delivered(), 2u);
}

}  // namespace
}  // namespace quorlan::testing
