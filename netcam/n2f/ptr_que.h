// The packet buffers of a distribute thread (CNetThread). Buffers are made once and used again, beginning with the one
// that was returned last. Only that thread uses them, so there is no lock.
#pragma once
#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

#include "netcam/n2f/rtp_packet.h"

namespace quorlan {

class CPtrQue {
 public:
  CPtrQue(size_t at_first, size_t most) : most_(most) {
    all_.reserve(most);
    while (all_.size() < at_first) PushFront(make());
  }

  // Returns a free buffer, or null if `most` buffers are already in use.
  RtpPacketBuf* Pop() {
    if (!free_) return all_.size() < most_ ? make() : nullptr;
    RtpPacketBuf* const taken = free_;
    free_ = std::exchange(taken->next, nullptr);
    return taken;
  }
  // Takes back a buffer with all that follow it in its chain. `chain` may be null.
  void PushFront(RtpPacketBuf* chain) {
    while (chain) {
      RtpPacketBuf* const rest = std::exchange(chain->next, free_);
      free_ = std::exchange(chain, rest);
    }
  }

 private:
  RtpPacketBuf* make() { return all_.emplace_back(std::make_unique_for_overwrite<RtpPacketBuf>()).get(); }

  const size_t most_;
  std::vector<std::unique_ptr<RtpPacketBuf>> all_;
  RtpPacketBuf* free_ = nullptr;
};

}  // namespace quorlan
