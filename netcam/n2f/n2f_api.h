// The seam to the library's own RTSP and RTP stack. Stream objects ask for a channel here and get whole video frames
// through the hooks.
#pragma once
#include <array>
#include <cstdarg>
#include <cstdint>
#include <string>

#include "netcam/core/usys_smartptr.h"

namespace quorlan {

struct ChannelParams {
  uint8_t protocol = 1;      // 1 UDP, 2 TCP; with a URL: how its RTP stream travels
  uint8_t direction = 2;     // 2 in, 3 both ways
  uint8_t address_mode = 0;  // 0 connect to the peer given here
  bool depacketise = true;   // payloads are NAL units of a video
  bool need_rtcp = false;
  std::string name;  // for the log
  std::string url;   // rtsp://...; empty for a plain media channel
  std::string user, password;
  std::string local_address;  // empty: any
  uint16_t local_port = 0, peer_port = 0;
  std::string peer_address;
  std::array<uint8_t, 16> id{};
  uint16_t lowest_port = 0, highest_port = 65535;
  usys_smartptr<usys_smartptr_mtbase> context;  // held by the channel, handed to the hooks
};

// One received RTP packet; the packets of a frame are a chain.
struct RtpPacketBuf {
  const uint8_t* data = nullptr;
  uint16_t length = 0;
  RtpPacketBuf* next = nullptr;
};

struct FrameInfo {
  uint32_t fourcc = 0;  // "H264" or "H265"
  uint16_t width = 0, height = 0;
  bool key = false;
  uint32_t timestamp = 0;  // 90 kHz
  uint32_t packets = 0, bytes = 0;
};

// Each with its start code 00 00 00 01; length 0: none.
struct ParamSets {
  uint32_t sps_length = 0, pps_length = 0;
  uint8_t sps[256], pps[256];
};

enum class ChannelEvent : uint32_t { Added = 1, Closed = 2, Connected = 3, Statistics = 4, Fatal = 5 };
struct ChannelEventData {
  uint32_t id = 0;
  std::string address;  // Added, Closed: local; Connected: the peer's
  uint16_t port = 0;
};

// Set before Startup; called on the stack's own threads. Frame, sets and packets are valid during the call only.
extern void (*g_n2f_log_hook)(char level, const char* file, int line, const char* format, va_list arguments);
extern void (*g_n2f_frame_hook)(const FrameInfo& frame, const ParamSets* sets, const RtpPacketBuf* first,
                                usys_smartptr_mtbase* context);
extern int (*g_n2f_notify_hook)(ChannelEvent event, const ChannelEventData& data, usys_smartptr_mtbase* context);

class CChannelMgr {
 public:
  static bool Startup();   // false: not started; every AddChannel then gives 0
  static void Shutdown();  // ends its threads; no hook is called afterwards
  // The channel's id, 0 when it was not accepted. The outcome follows as Added or Closed.
  static uint32_t AddChannel(const ChannelParams&);
  static uint32_t DelChannel(uint32_t id);  // 0: done; no event follows
  static void OnTimer();                    // every 10 s, on the reactor
};

}  // namespace quorlan
