// The thread that hands images over, and what else takes frames from its queue.
#include "camlib/core/base_impl.h"
#include "camlib/log/guarded.h"

void BaseImpl::delivery_thread() {
  const Inside inside(*this);
  if (!guarded([this] { deliver_frames(); })) fail_stream();
  std::unique_lock lock(lock_);
  if (run_ == Run::Stopped) return;
  const int result = grab_result_;
  lock.unlock();
  guarded([&] {
    call(data_, nullptr, nullptr, 0);
    call(frame_, nullptr, nullptr, 0, nullptr, nullptr, 0, 0u);
    raise(result == kGrabGone   ? ZENTRIX_EVENT_DISCONNECTED
          : result == kNoFrames ? ZENTRIX_EVENT_NOFRAMETIMEOUT
                                : ZENTRIX_EVENT_ERROR);
  });
}

void BaseImpl::deliver_frames() {
  int priority = 0;
  std::unique_lock lock(lock_);
  while (run_ != Run::Stopped && grab_result_ >= 0) {
    if (!snaps_.empty() && snaps_.front() != preview_) {
      const uint32_t index = snaps_.front();
      snaps_.pop_front();
      drop_filled(0);
      lock.unlock();
      deliver_still(index);
      lock.lock();
      continue;
    }
    if (paused_) drop_filled(0);
    if (real_time_ && !helper_->IsTriggerMode()) drop_filled(1);
    if (filled_.empty()) {
      changed_.wait(lock);
      continue;
    }
    CameraBuffer& slot = *filled_.front();
    filled_.erase(filled_.begin());
    const bool still = !snaps_.empty();  // a still of the live size
    lock.unlock();
    follow_priority(priority);
    const bool done = deliver(slot, still);
    lock.lock();
    if (still && done) snaps_.pop_front();  // else the next frame is tried
    give_back(slot);
  }
}

// lock_ is held, here and in the next one.
void BaseImpl::drop_filled(size_t but) {
  while (filled_.size() > but) {
    CameraBuffer& oldest = *filled_.front();
    filled_.erase(filled_.begin());
    give_back(oldest);
  }
}
void BaseImpl::give_back(CameraBuffer& slot) {
  free_.push_back(&slot);
  changed_.notify_all();
}

HRESULT BaseImpl::Flush() {
  isp_drop_uploaded(helper_->pipeline().get());
  std::lock_guard guard(lock_);
  drop_filled(0);
  std::ranges::move(ready_, std::back_inserter(free_pictures_));
  ready_.clear();
  return S_OK;
}

HRESULT BaseImpl::WaitImage(void* buffer, size_t bytes, platform::Event* abort) {
  if (!buffer) return E_POINTER;
  if (would_wait_for_itself()) return RPC_E_WRONG_THREAD;
  if (bytes < shape(preview_).bytes()) return E_FAIL;
  CameraBuffer* slot = nullptr;
  {
    std::lock_guard guard(lock_);
    if (run_ == Run::Stopped) return S_FALSE;
    if (grab_result_ < 0) return E_FAIL;
    if (!filled_.empty()) {
      slot = filled_.front();
      filled_.erase(filled_.begin());
      guests_++;
    }
  }
  if (!slot) {
    const std::array events{&arrived_, &stop_, abort};
    platform::wait_any({events.data(), abort ? 3u : 2u});
    return S_FALSE;
  }
  const Inside inside(*this);
  const bool ok = guarded(false, [&] {
    const RawFrame frame = prepare(*slot);
    if (frame.width) tell(frame.taken);
    return frame.width && render(frame, {static_cast<uint8_t*>(buffer), bytes});
  });
  std::lock_guard guard(lock_);
  guests_--;
  give_back(*slot);
  return ok ? S_OK : E_FAIL;
}
