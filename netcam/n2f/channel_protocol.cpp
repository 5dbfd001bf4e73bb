#include "netcam/n2f/channel_protocol.h"

#include <algorithm>

#include "platform/bytes.h"

namespace quorlan {
namespace {

constexpr uint16_t kFrameMark = 0x7E7E;
constexpr size_t kControlHead = 16, kShortestControl = 32;

}  // namespace

std::vector<uint8_t> pack_control_packet(ControlType type, const ChannelGuid& guid, bool framed) {
  const std::span payload = std::span(guid).first(type == ControlType::Active ? guid.size() : 0);
  platform::ByteWriter out(true);
  if (framed) {
    out.u16(kFrameMark);
    out.u16(static_cast<uint16_t>(kControlHead + payload.size()));
  }
  out.u8(0x80);
  out.u8(kControlPayload);
  out.zeros(6);
  out.bytes(std::span(guid).last(4));
  out.u16(static_cast<uint16_t>(type));
  out.u16(static_cast<uint16_t>(payload.size()));
  out.bytes(payload);
  return out.take();
}

std::optional<ControlPacket> unpack_control_packet(std::span<const uint8_t> packet) {
  platform::ByteReader in(packet, true);
  if (packet.size() < kShortestControl || !(in.u8() & 0x80) || (in.u8() & 127) != kControlPayload) return {};
  in.skip(10);
  const auto type = static_cast<ControlType>(in.u16());
  return ControlPacket{type, in.bytes(in.u16())};
}

std::optional<ParamSets> unpack_parameter_sets(std::span<const uint8_t> payload) {
  platform::ByteReader in(payload);
  if (!std::ranges::equal(in.bytes(kStartCode.size()), kStartCode)) return {};
  const auto rest = in.bytes(in.left());
  const auto between = std::ranges::search(rest, kStartCode);
  ParamSets sets;
  if (!sets.sps.store({rest.begin(), between.begin()}) || !sets.pps.store({between.end(), rest.end()})) return {};
  return sets;
}

std::vector<uint8_t> pack_rtcp(Direction direction, const ChannelGuid& guid) {
  const auto stored = std::span(guid).last(4);
  const uint32_t ssrc = platform::ByteReader(stored).u32();
  const bool receiver = direction == Direction::In;
  platform::ByteWriter out(true);
  out.u32(receiver ? 0x81C90007 : 0x80C80006);  // version and number of reports, type, length in words
  out.u32(ssrc);
  if (receiver) out.bytes(stored);
  out.zeros(20);
  out.u32(0x81CA0002);
  out.u32(ssrc);
  out.u16(0x0102);  // a name of two letters follows
  out.text8("aa");
  return out.take();
}

StreamItem next_tcp_frame(std::span<const uint8_t> stream) {
  platform::ByteReader in(stream, true);
  const uint16_t mark = in.u16(), length = in.u16();
  if (!in.ok()) return {};
  if (mark != kFrameMark || length > kLongestPacket) {
    const auto next = std::find(stream.begin() + 1, stream.end(), kFrameMark & 0xFF);
    return {StreamItem::Kind::Skipped, static_cast<size_t>(next - stream.begin())};
  }
  const auto packet = in.bytes(length);
  if (!in.ok()) return {};
  return {StreamItem::Kind::Packet, in.position(), {}, packet};
}

}  // namespace quorlan
