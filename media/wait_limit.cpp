#include "media/wait_limit.h"

#include <algorithm>
#include <utility>

#include "platform/clock.h"

namespace media {
namespace {

int64_t now() {
  return static_cast<int64_t>(platform::tick_ms());
}

}  // namespace

void WaitLimit::begin(int64_t most, int64_t after_stop) {
  const platform::Lock guard(lock_);
  if (stopped_) return;
  until_ = now() + most;
  after_stop_ = after_stop;
}

void WaitLimit::stop() {
  const platform::Lock guard(lock_);
  if (!std::exchange(stopped_, true)) until_ = std::min(until_, now() + after_stop_);
}

void WaitLimit::farewell(int64_t most) {
  const platform::Lock guard(lock_);
  until_ = now() + most;
  after_stop_ = most;
}

bool WaitLimit::is_over() const {
  const platform::Lock guard(lock_);
  return now() >= until_;
}

AVIOInterruptCB WaitLimit::interrupt() {
  return {[](void* self) -> int { return static_cast<const WaitLimit*>(self)->is_over(); }, this};
}

}  // namespace media
