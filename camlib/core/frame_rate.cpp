#include "camlib/core/frame_rate.h"

#include <algorithm>
#include <bit>

namespace {
constexpr uint64_t kSlotMs = 10, kSampleMs = 3000;
}

void CFrameRate::reset() {
  platform::Lock guard(lock_);
  first_ = 0;
  total_ = 0;
  samples_ = 0;
}

void CFrameRate::put_limit(uint32_t fps) {
  platform::Lock guard(lock_);
  limit_ = fps;
  last_slot_ = history_ = last_delivered_ = 0;
}
uint32_t CFrameRate::limit() const {
  platform::Lock guard(lock_);
  return limit_;
}
void CFrameRate::put_limit_off(bool off) {
  platform::Lock guard(lock_);
  off_ = off;
}

bool CFrameRate::frame(uint64_t now_ms) {
  platform::Lock guard(lock_);
  if (total_++ == 0) first_ = now_ms;
  if (samples_ == 0 || now_ms - ring_[(samples_ - 1) % ring_.size()].ms > kSampleMs)
    ring_[samples_++ % ring_.size()] = {now_ms, total_};
  return off_ || limit_ == 0 || deliver(now_ms);
}

// Frames come at their own times. Where the interval would just be missed, the one a slot earlier passes, if those
// before it kept their distance.
bool CFrameRate::deliver(uint64_t now_ms) {
  const uint32_t interval = 1000 / static_cast<uint32_t>(kSlotMs) / limit_;  // in slots
  if (interval > 64) {                                                       // longer than the history
    if (last_delivered_ && now_ms - last_delivered_ < interval * kSlotMs) return false;
    last_delivered_ = now_ms;
    return true;
  }
  const uint64_t slot = now_ms / kSlotMs, elapsed = slot - last_slot_;
  last_slot_ = slot;
  const uint64_t history = elapsed >= 64 ? 0 : history_ << elapsed;
  const auto last = [=](uint32_t slots) { return slots >= 64 ? history : history & ((uint64_t{1} << slots) - 1); };
  const bool due =
      last(interval) == 0 || (last(interval - 1) == 0 && std::popcount(last(std::max(200 / limit_, 3u) - 3)) == 1);
  history_ = history | due;
  return due;
}

CFrameRate::Rate CFrameRate::rate(uint64_t now_ms) const {
  platform::Lock guard(lock_);
  if (samples_ < 2) return {total_, total_ ? static_cast<uint32_t>(now_ms - first_) : 0, total_};
  const Sample& newest = ring_[(samples_ - 1) % ring_.size()];
  const Sample& oldest = ring_[samples_ <= ring_.size() ? 0 : samples_ % ring_.size()];
  return {newest.total - oldest.total, static_cast<uint32_t>(newest.ms - oldest.ms), total_};
}
