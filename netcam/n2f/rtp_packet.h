// A received RTP packet. Its payload is rewritten in place into units with start codes (RFC 6184, RFC 7798).
#pragma once
#include <array>
#include <cstdint>
#include <span>

#include "netcam/n2f/nal.h"

namespace quorlan {

constexpr size_t kRtpHeader = 12, kLongestPacket = 1536;

// The format of a channel's video, as far as it is known from the request or from the packets.
struct RtpFormat {
  uint32_t GetPayloadCodec(int type) const { return codecs[type & 127]; }  // returns 0 if there is none
  void SetPayloadCodec(int type, uint32_t codec) { codecs[type & 127] = codec; }

  std::array<uint32_t, 128> codecs{};
  bool depacketise = true;
  ParamSets sets;  // the sets that were sent outside the stream
  PictureSize size;
  uint32_t errors = 0;  // number of useless payloads
};

struct RtpPacketBuf {
  // Returns the space into which a packet is received.
  std::span<uint8_t> room() { return std::span(storage).subspan(kHeadroom); }
  // Reads the first `received` bytes of that space. False: refused, as damaged or of no known video.
  bool Parse(RtpFormat& format);

  const uint8_t* data = nullptr;
  uint16_t length = 0;
  RtpPacketBuf* next = nullptr;  // the next buffer of a frame, or of the free ones

  uint16_t received = 0, sequence = 0;
  uint64_t arrived = 0;  // in ms, for a packet that waits for its turn
  uint32_t timestamp = 0, codec = 0;
  bool marker = false;
  bool key = false;      // whether it contains a key picture or a parameter set
  bool picture = false;  // whether it contains any part of a picture
  bool entry = false;    // whether decoding can begin here

  // Free space before the packet, for the start codes of aggregated units. Such a unit has at least three bytes in the
  // packet, and two more with its start code.
  static constexpr size_t kHeadroom = kLongestPacket / 3 * 2;
  std::array<uint8_t, kHeadroom + kLongestPacket> storage;
};

}  // namespace quorlan
