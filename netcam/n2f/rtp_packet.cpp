#include "netcam/n2f/rtp_packet.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "platform/bytes.h"

namespace quorlan {
namespace {

// Turns the payload of a packet into units with start codes, in place. The bytes in front of the payload have been read
// already and may be overwritten.
class Depacketiser {
 public:
  Depacketiser(RtpPacketBuf& packet, uint32_t codec) : packet_(packet), codec_(codec), head_(codec == kH265 ? 2 : 1) {}

  // Returns the units, or an empty span if the payload contains nothing for a decoder. Returns no span if the payload
  // is damaged, or of a kind that is only used in interleaved packetisation.
  std::optional<std::span<const uint8_t>> DepacketiseNal(std::span<uint8_t> payload) {
    if (payload.empty()) return payload;
    if (payload.size() < head_) return {};
    const int type = nal_type(codec_, payload[0]);
    const int aggregate_type = codec_ == kH265 ? 48 : 24, fragment_type = codec_ == kH265 ? 49 : 28;
    if (type < aggregate_type) return unit(payload);
    if (type == aggregate_type) return aggregate(payload.subspan(head_));
    if (type == fragment_type) return fragment(payload);
    if (type > fragment_type + 1) return payload.first(0);  // a unit of an undefined type must be ignored
    return {};
  }

  std::span<const uint8_t> sps;  // used for H.264 only: the SPS that begins in this packet, without its header byte

 private:
  NalKind note(uint8_t first) {
    const NalKind kind = nal_kind(codec_, first);
    packet_.key |= kind == NalKind::KeyPicture || is_parameter_set(kind);
    packet_.picture |= is_picture(kind);
    return kind;
  }

  // Adds the start code to a whole unit, or to the first piece of a unit.
  std::span<const uint8_t> unit(std::span<uint8_t> bytes) {
    const NalKind kind = note(bytes[0]);
    const bool first_slice = bytes.size() > head_ && bytes[head_] & 0x80;
    packet_.entry |= kind == NalKind::Vps || kind == NalKind::Sps || (kind == NalKind::KeyPicture && first_slice);
    if (kind == NalKind::Sps && sps.empty()) sps = bytes.subspan(1);
    uint8_t* const start = bytes.data() - kStartCode.size();
    std::ranges::copy(kStartCode, start);
    return {start, kStartCode.size() + bytes.size()};
  }

  // Handles packets with several units (STAP-A and AP). The units move to the front of the storage. Its headroom keeps
  // them from overwriting bytes that haven't been read yet.
  std::optional<std::span<const uint8_t>> aggregate(std::span<const uint8_t> units) {
    platform::ByteReader in(units, true);
    size_t written = 0;
    while (in.left()) {
      const auto one = in.bytes(in.u16());
      if (one.size() < head_) return {};
      uint8_t* const to = packet_.storage.data() + written + kStartCode.size();
      memmove(to, one.data(), one.size());
      written += unit({to, one.size()}).size();
    }
    return std::span(packet_.storage).first(written);
  }

  // Handles packets with a piece of a unit (FU-A and FU).
  std::optional<std::span<const uint8_t>> fragment(std::span<uint8_t> payload) {
    if (payload.size() <= head_) return {};
    const uint8_t own = payload[head_];
    if (own & 0x80 && payload.size() == head_ + 1) return {};
    const auto first = static_cast<uint8_t>(codec_ == kH265 ? (payload[0] & 0x81) | (own & 63) << 1
                                                            : (payload[0] & 0xE0) | (own & 31));
    if (!(own & 0x80)) {
      note(first);
      return payload.subspan(head_ + 1);
    }
    if (codec_ == kH265) payload[2] = payload[1];
    payload[1] = first;
    return unit(payload.subspan(1));
  }

  RtpPacketBuf& packet_;
  const uint32_t codec_;
  const size_t head_;  // number of bytes in a unit's header
};

}  // namespace

bool RtpPacketBuf::Parse(RtpFormat& format) {
  const std::span<uint8_t> bytes = room().first(received);
  platform::ByteReader in(bytes, true);
  const uint8_t first = in.u8(), second = in.u8();
  const int type = second & 127;
  marker = second & 128;
  sequence = in.u16();
  timestamp = in.u32();
  in.skip(4 + 4 * (first & 15u));  // skips the numbers of the packet's sources
  if (first & 0x10) {              // this flag says that a header extension follows
    in.u16();
    in.skip(4 * size_t{in.u16()});
  }
  if (!in.ok() || !(first & 0x80)) return false;
  const size_t padding = first & 0x20 ? bytes.back() : 0;
  if (in.left() < padding) return false;
  const std::span<uint8_t> payload = bytes.subspan(in.position(), in.left() - padding);

  key = picture = entry = false;
  std::span<const uint8_t> result = payload;
  if (format.depacketise) {
    const uint32_t told = format.GetPayloadCodec(type);
    Depacketiser units(*this, told ? told : kH264);
    const auto read = units.DepacketiseNal(payload);
    if (!read || read->empty()) ++format.errors;
    if (!read) return false;
    result = *read;  // the packet is accepted even without data, since the ring waits for its sequence number
    // The codec of a plain channel, which has no URL, isn't known at first. A parameter set of H.264 shows which
    // payload type is the video.
    if (key && !format.size.width && told != kH265) {
      format.size = ReadSpsSize(units.sps.empty() ? format.sets.sps.bytes() : units.sps);
      if (format.size.width || !units.sps.empty()) format.SetPayloadCodec(type, kH264);
    }
  }
  codec = format.GetPayloadCodec(type);
  data = result.data();
  length = static_cast<uint16_t>(result.size());
  next = nullptr;
  return codec != 0;
}

}  // namespace quorlan
