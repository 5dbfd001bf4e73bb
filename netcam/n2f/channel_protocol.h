// The protocol of plain channels, which have no URL. Control packets look like RTP packets. On a TCP connection, each
// packet follows a mark and its length. UDP channels also send RTCP reports.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "netcam/n2f/n2f_api.h"
#include "netcam/n2f/stream_buffer.h"

namespace quorlan {

constexpr int kControlPayload = 122;
// Types of control packets. Active announces the sender, and later keeps the channel alive.
enum class ControlType : uint16_t { Active = 1, Close = 2, ParameterSets = 9 };

struct ControlPacket {
  ControlType type;
  std::span<const uint8_t> payload;  // the packet's content; empty if the packet is shorter than its header says
};

// Returns a control packet. With `framed` the packet is in a frame, as TCP connections require.
std::vector<uint8_t> pack_control_packet(ControlType type, const ChannelGuid& guid, bool framed);
// Returns nothing if this isn't a control packet, or if it is shorter than 32 bytes.
std::optional<ControlPacket> unpack_control_packet(std::span<const uint8_t> packet);
// Returns an SPS and a PPS, each with its start code, or nothing if one of them is missing or too long.
std::optional<ParamSets> unpack_parameter_sets(std::span<const uint8_t> payload);

// Returns an RTCP report whose statistics are all 0, followed by a description of the source. Direction::In gives the
// report of a receiver, all other directions that of a sender.
std::vector<uint8_t> pack_rtcp(Direction direction, const ChannelGuid& guid);

// Returns the next frame of a TCP stream: the bytes 7E 7E, a length and a packet. Bytes before the frame are skipped.
StreamItem next_tcp_frame(std::span<const uint8_t> stream);

}  // namespace quorlan
