// A received RTP packet with H.264 or H.265 video (RFC 6184, RFC 7798). Its payload is changed in place into NAL units
// with start codes, as decoders expect them.
#pragma once
#include <array>
#include <cstdint>
#include <span>

#include "netcam/n2f/nal.h"

namespace quorlan {

constexpr size_t kRtpHeader = 12, kLongestPacket = 1536;

// What is known about the format of a channel's video, from the request or from the packets.
struct RtpFormat {
  // Returns the codec, or 0 if this payload type isn't known as video.
  uint32_t GetPayloadCodec(int type) const { return codecs[type & 127]; }
  void SetPayloadCodec(int type, uint32_t codec) { codecs[type & 127] = codec; }

  std::array<uint32_t, 128> codecs{};
  bool depacketise = true;
  ParamSets sets;  // the parameter sets that were sent outside the stream
  PictureSize size;
  uint32_t errors = 0;  // number of packets that were damaged or had nothing for a decoder
};

struct RtpPacketBuf {
  // Returns the space into which a packet is received.
  std::span<uint8_t> room() { return std::span(storage).subspan(kHeadroom); }
  // Reads the first `received` bytes of that space. Returns false if the packet must be refused, because it is damaged
  // or isn't part of a known video.
  bool Parse(RtpFormat& format);

  const uint8_t* data = nullptr;
  uint16_t length = 0;
  RtpPacketBuf* next = nullptr;  // next buffer in the chain of a frame, or in the chain of free buffers

  uint16_t received = 0, sequence = 0;
  uint64_t arrived = 0;  // time in ms at which the packet came, if it had to wait for earlier ones
  uint32_t timestamp = 0, codec = 0;
  bool marker = false;
  bool key = false;      // whether the packet contains a part of a key picture or a parameter set
  bool picture = false;  // whether the packet contains a part of a picture
  bool entry = false;    // whether decoding can begin with this packet

  // Free space in front of the packet, since a packet with several NAL units grows when it is read: a start code of 4
  // bytes replaces the length of 2 bytes before each unit. A unit with its length takes at least 3 bytes, so at most 2
  // bytes are added for every 3.
  static constexpr size_t kHeadroom = kLongestPacket / 3 * 2;
  std::array<uint8_t, kHeadroom + kLongestPacket> storage;
};

}  // namespace quorlan
