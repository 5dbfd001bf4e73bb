// The messages that are sent to a CNetThread, a thread that owns the sockets of its channels.
#pragma once
#include <atomic>
#include <cstdint>
#include <variant>

#include "netcam/n2f/n2f_api.h"

namespace quorlan {

// Returns a new id at each call: 1, 2, 3 and so on.
inline uint32_t next_channel_id() {
  static std::atomic<uint32_t> last{0};
  return ++last;
}

struct CAddChMsg : ChannelParams {
  Protocol kind() const { return url.empty() ? protocol : Protocol::Rtsp; }
  uint32_t channel = 0;
  uint32_t parent = 0;  // for the RTP channel of an RTSP session, the id of the session; 0 for all other channels
};
struct CDelChMsg {
  uint32_t channel;
};
struct CCheckMsg {};
struct CStopMsg {};
using CMsgBody = std::variant<CAddChMsg, CDelChMsg, CCheckMsg, CStopMsg>;

}  // namespace quorlan
