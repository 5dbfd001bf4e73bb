// The first video of a session description.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "netcam/n2f/rtp_packet.h"

namespace quorlan {

struct SdpVideo {
  std::string session_control, track_control;  // URLs
  RtpFormat format;                            // its payload type, and the parameter sets if it has them
};

// Reads the answer to DESCRIBE for this URL: its head and its body. Nothing: no video in H.264 or H.265; the log says
// why.
std::optional<SdpVideo> ParseDescribeSdpAck(std::string_view url, std::string_view head, std::string_view sdp);

}  // namespace quorlan
