// Reads the first video of a session description.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "netcam/n2f/rtp_packet.h"

namespace quorlan {

struct SdpVideo {
  std::string session_control, track_control;  // both are URLs
  RtpFormat format;  // the video's payload type, and its parameter sets if the description has them
};

// Reads the answer to DESCRIBE for this URL: its head and its body. Returns nothing if there is no video in H.264 or
// H.265; then the log has the reason.
std::optional<SdpVideo> ParseDescribeSdpAck(std::string_view url, std::string_view head, std::string_view sdp);

}  // namespace quorlan
