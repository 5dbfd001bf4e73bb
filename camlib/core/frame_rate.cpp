#include "camlib/core/frame_rate.h"

#include <algorithm>

namespace {
constexpr uint64_t kLateMs = 10, kSampleMs = 3000;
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
  due_ = 0;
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

// Whether this frame may be delivered. Frames never come exactly on time, so a frame that is up to kLateMs late doesn't
// delay the next one.
bool CFrameRate::deliver(uint64_t now_ms) {
  // now and interval count in units of 1 / limit_ ms, so that the interval between frames is always 1000.
  const uint64_t now = now_ms * limit_, interval = 1000;
  if (now < due_) return false;
  due_ = std::max(due_, now - std::min(now, kLateMs * limit_)) + interval;
  return true;
}

CFrameRate::Rate CFrameRate::rate(uint64_t now_ms) const {
  platform::Lock guard(lock_);
  if (samples_ < 2) return {total_, total_ ? static_cast<uint32_t>(now_ms - first_) : 0, total_};
  const Sample& newest = ring_[(samples_ - 1) % ring_.size()];
  const Sample& oldest = ring_[samples_ <= ring_.size() ? 0 : samples_ % ring_.size()];
  return {newest.total - oldest.total, static_cast<uint32_t>(newest.ms - oldest.ms), total_};
}
