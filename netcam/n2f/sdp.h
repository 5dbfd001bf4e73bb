// Reads the description of a session (SDP), of which only the first video is used.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "netcam/n2f/rtp_packet.h"

namespace quorlan {

struct SdpVideo {
  std::string session_control, track_control;  // URLs for the requests about the whole session, and for SETUP
  RtpFormat format;  // payload type of the video, and its parameter sets if the description has them
};

// Reads the server's answer to DESCRIBE. `head` and `sdp` are the answer's head and body, and `url` is the requested
// URL. Returns nothing if there is no video in H.264 or H.265; then the log has the reason.
std::optional<SdpVideo> ParseDescribeSdpAck(std::string_view url, std::string_view head, std::string_view sdp);

}  // namespace quorlan
