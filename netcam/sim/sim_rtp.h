// Makes the RTP payloads of the simulated camera's video (RFC 6184, RFC 7798).
#pragma once
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace quorlan::testing {
struct VideoSpec;
}

namespace netsim {

struct RtpOptions {
  bool h265 = false;
  bool delimiters = false;  // whether each frame begins with a delimiter and a supplemental unit
  bool aggregate = false;   // whether small units share a packet
  // Whether the camera also announces sound. If so, and if the video comes through the RTSP connection, the camera also
  // reports the time of its clock. That clock is wrong: it runs twice as fast as the time stamps of the video.
  bool sound = false;
  uint16_t first_sequence = 0;
  int speed = 1;  // how many times faster the video is sent than its time stamps say
  std::function<void(quorlan::testing::VideoSpec&)> adjust_clip;
  std::function<void()> before_last_packet;  // called before the last packet of each frame, on the sending thread
};

// Returns the payloads of the RTP packets for a frame. `units` are the frame's NAL units, without start codes.
std::vector<std::vector<uint8_t>> packetise(const RtpOptions& options, std::vector<std::span<const uint8_t>> units);

}  // namespace netsim
