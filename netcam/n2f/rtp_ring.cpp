#include "netcam/n2f/rtp_ring.h"

#include <algorithm>
#include <utility>

namespace quorlan {
namespace {

// A packet may be late by at most this many sequence numbers. If it is further behind the expected one, the sender has
// started to count anew.
constexpr uint16_t kLate = 4096;
// A packet may be early by at most this many sequence numbers. If it is further ahead of the expected one, the sender
// has started to count anew.
constexpr uint16_t kFarAhead = 1024;
constexpr uint32_t kLongestFrame = 4096;  // limit for the number of packets in a frame
constexpr uint64_t kOverdue = 100;        // ms after which a missing packet is given up

}  // namespace

void CRtpDataRing::Put(RtpPacketBuf* packet, uint64_t now) {
  if (state_ == State::Collecting && ahead(*packet) == 0) {
    ++expected_;
    Append(packet);
    return Flush();  // the packets that have waited for this one can be delivered, too
  }
  Flush();
  if (state_ != State::Unseen && ahead(*packet) >= 65536 - kLate) return pool_.PushFront(packet);
  if (state_ == State::Unseen || ahead(*packet) > kFarAhead) {
    Reset();
    state_ = State::Waiting;
    expected_ = packet->sequence;
  }
  while (ahead(*packet) >= kSlots) {  // the ring has no room to wait any longer, so the expected packet is given up
    DropFrame();
    ++expected_;
    Flush();
  }
  packet->arrived = now;
  pool_.PushFront(std::exchange(slots_[packet->sequence % kSlots], packet));
  Flush();
  SkipOverdue(now);
}

void CRtpDataRing::SkipOverdue(uint64_t now) {
  for (uint16_t gap = 0; gap < kSlots; ++gap) {
    const RtpPacketBuf* const next = slots_[(expected_ + gap) % kSlots];
    if (!next) continue;
    if (now < next->arrived + kOverdue) return;
    DropFrame();
    expected_ += gap;
    Flush();
    gap = 0;  // looks for the next gap
  }
}

void CRtpDataRing::Flush() {
  while (RtpPacketBuf* const packet = std::exchange(slots_[expected_ % kSlots], nullptr)) {
    // A packet with another number was left here long ago, and isn't needed any more.
    if (packet->sequence != expected_) return pool_.PushFront(packet);
    ++expected_;
    if (state_ == State::Waiting && !packet->entry) {
      if (packet->marker) state_ = State::Boundary;
      pool_.PushFront(packet);
      continue;
    }
    if (state_ == State::Waiting) state_ = State::Boundary;
    Append(packet);
  }
}

void CRtpDataRing::Append(RtpPacketBuf* packet) {
  (last_ ? last_->next : first_) = packet;
  last_ = packet;
  if (!has_picture_) frame_.timestamp = packet->timestamp;
  has_picture_ |= packet->picture || !format_.depacketise;
  frame_.key |= packet->key;
  frame_.bytes += packet->length;
  if (++frame_.packets > kLongestFrame) return DropFrame();
  // Some cameras mark each parameter set as the end of a frame, but the set belongs to the next picture.
  if (!packet->marker || !has_picture_) return;
  if (frame_.key) state_ = State::Collecting;
  if (state_ == State::Collecting) {
    frame_.fourcc = first_->codec;
    frame_.width = format_.size.width;
    frame_.height = format_.size.height;
    client_.on_frame(frame_, frame_.key && format_.sets.complete() ? &format_.sets : nullptr, first_);
  }
  end_frame();
}

void CRtpDataRing::end_frame() {
  pool_.PushFront(first_);
  first_ = last_ = nullptr;
  frame_ = {};
  has_picture_ = false;
}

void CRtpDataRing::DropFrame() {
  end_frame();
  state_ = State::Waiting;
}

void CRtpDataRing::Reset() {
  end_frame();
  for (RtpPacketBuf*& slot : slots_) pool_.PushFront(std::exchange(slot, nullptr));
  state_ = State::Unseen;
}

size_t CRtpDataRing::held() const {
  return frame_.packets + slots_.size() - static_cast<size_t>(std::ranges::count(slots_, nullptr));
}

}  // namespace quorlan
