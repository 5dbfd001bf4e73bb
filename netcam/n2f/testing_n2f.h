// For tests: the RTSP stack with clients that record all frames and events.
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <string>
#include <vector>

#include "netcam/n2f/n2f_api.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/testing/wait.h"

namespace quorlan::testing {

using Bytes = std::vector<uint8_t>;

// Converts hexadecimal text such as "80 7A" to bytes. The text may contain blanks.
inline Bytes from_hex(std::string text) {
  std::erase(text, ' ');
  Bytes bytes;
  for (size_t i = 0; i < text.size(); i += 2)
    bytes.push_back(static_cast<uint8_t>(std::stoi(text.substr(i, 2), {}, 16)));
  return bytes;
}

// Returns an RTP packet of payload type 96.
inline Bytes rtp(int sequence, const std::string& payload, bool marker = false) {
  Bytes packet = from_hex("80 60 0000 00000E10 01020304" + payload);
  packet[1] |= marker ? 0x80 : 0;
  packet[2] = static_cast<uint8_t>(sequence >> 8);
  packet[3] = static_cast<uint8_t>(sequence);
  return packet;
}
// An SPS for pictures of 640 x 480.
inline const std::string kSps = "67 42C01EDA0280F6C044000003000400000300CA3C58BA80";

class Listener : public ChannelClient {
 public:
  struct Frame {
    FrameInfo info;
    Bytes bytes, sets;
  };

  void on_frame(const FrameInfo& info, const ParamSets* sets, const RtpPacketBuf* p) override {
    Frame frame{info};
    for (; p; p = p->next) frame.bytes.insert(frame.bytes.end(), p->data, p->data + p->length);
    for (const auto set : {&ParamSets::vps, &ParamSets::sps, &ParamSets::pps}) {
      if (sets) std::ranges::copy((sets->*set).bytes(), std::back_inserter(frame.sets));
    }
    const platform::Lock guard(lock_);
    frames_.push_back(std::move(frame));
  }
  void on_event(ChannelEvent event, const ChannelEventData& data) override {
    const platform::Lock guard(lock_);
    events_.emplace_back(event, data);
  }

  // Adds a channel with this client, and returns its id.
  uint32_t add(ChannelParams params) {
    params.client = this;
    return id = CChannelMgr::AddChannel(params);
  }
  std::vector<Frame> frames() {
    const platform::Lock guard(lock_);
    return frames_;
  }
  std::vector<ChannelEventData> events(ChannelEvent which) {
    std::vector<ChannelEventData> found;
    const platform::Lock guard(lock_);
    for (const auto& [event, data] : events_) {
      if (event == which) found.push_back(data);
    }
    return found;
  }
  auto gets_frames(size_t count) {
    return eventually([&] { return frames().size() >= count; });
  }
  bool closed() { return std::ranges::count(events(ChannelEvent::Closed), id, &ChannelEventData::id); }
  auto gets_closed() {
    return eventually([&] { return closed(); });
  }

  uint32_t id = 0;

 private:
  platform::Mutex lock_;
  std::vector<Frame> frames_ GUARDED_BY(lock_);
  std::vector<std::pair<ChannelEvent, ChannelEventData>> events_ GUARDED_BY(lock_);
};

// Starts the library's RTSP stack, and stops it at the end of the test.
struct Stack {
  Stack() { CChannelMgr::Startup(); }
  ~Stack() { CChannelMgr::Shutdown(); }
};

// Checks whether the channels are alive. CChannelMgr::OnTimer() does that only at every third call.
inline void check_channels() {
  for (int tick = 0; tick < 3; ++tick) CChannelMgr::OnTimer();
}

}  // namespace quorlan::testing
