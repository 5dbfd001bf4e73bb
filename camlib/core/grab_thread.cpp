// The thread that fills raw frames.
#include <sys/resource.h>

#include <algorithm>

#include "camlib/core/base_impl.h"
#include "camlib/log/guarded.h"

// Of the calling thread, as far as the user may.
void BaseImpl::follow_priority(int& present) const {
  const int wanted = priority_;
  if (wanted != present) setpriority(PRIO_PROCESS, 0, -5 * wanted);
  present = wanted;
}

// Without a trigger in the camera, frames are let through one by one.
bool BaseImpl::triggers_here() const {
  return !helper_->has(ZENTRIX_FLAG_TRIGGER) && helper_->IsTriggerMode();
}

void BaseImpl::grab_thread() {
  const Inside inside(*this, true);
  if (!guarded([this] { grab_frames(); })) fail_stream();
}

void BaseImpl::grab_frames() {
  int priority = 0;
  helper_->usb().WriteControl(3);
  helper_->usb().RestartStream();
  while (CameraBuffer* slot = next_slot()) {
    follow_priority(priority);
    slot->binning = binning_ & 0x7F;
    slot->binning_average = binning_ & 0x80;
    slot->added = added_samples();
    finish_grab(*slot, guarded<int>(kGrabFailed, [&] { return helper_->GrabOne(*slot, stop_); }));
  }
}

CameraBuffer* BaseImpl::next_slot() {
  std::unique_lock lock(lock_);
  for (;; changed_.wait(lock)) {
    if (run_ == Run::Stopped || grab_result_ < 0) return nullptr;
    if (run_ == Run::HoldWanted) {
      run_ = Run::Held;
      changed_.notify_all();
    }
    if (run_ == Run::Held || paused_ || free_.empty() || (triggers_ == 0 && triggers_here())) continue;
    CameraBuffer* slot = free_.back();
    free_.pop_back();
    grabbing_ = true;
    return slot;
  }
}

void BaseImpl::finish_grab(CameraBuffer& slot, int result) {
  const uint64_t now = result == kGrabNone ? helper_->usb().NowMs() : 0;
  {
    std::lock_guard guard(lock_);
    grabbing_ = false;
    grabs_++;
    if (result == kGrabFrame && is_present(slot.wanted)) {
      filled_.push_back(&slot);
      if (triggers_ > 0) triggers_--;
      none_since_ = 0;
      error_kind_ = ZENTRIX_GRAB_OK;
    } else {
      free_.push_back(&slot);
    }
    if (result == kGrabNone) {
      if (none_since_ == 0) none_since_ = now;
      const uint64_t patience = std::max<uint64_t>(10000, 2 * uint64_t{helper_->info().exposure.maximum} / 1000 + 2000);
      if (no_frame_timeout_ && !helper_->IsTriggerMode() && now - none_since_ > patience) result = kNoFrames;
    }
    if (result < 0 && result != kGrabStopped && result != kGrabRecoverable) {
      grab_result_ = result;
      error_kind_ = result == kNoFrames     ? ZENTRIX_GRAB_NO_FRAMES
                    : result == kGrabFailed ? ZENTRIX_GRAB_TRANSFER_FAILED
                    : result == kGrabGone   ? ZENTRIX_GRAB_DISCONNECTED
                                            : ZENTRIX_GRAB_OK;
    }
    changed_.notify_all();
  }
  arrived_.set();
  if (result == kGrabRecoverable) await_recovery();
}

// Whoever hears of the error may leave the work to another thread. Grabbing on meanwhile would only meet the next one.
void BaseImpl::await_recovery() {
  constexpr std::chrono::seconds kPatience{5};
  const auto callback = get(error_);
  if (!callback) return;
  std::unique_lock lock(lock_);
  recovered_ = false;
  lock.unlock();
  callback.call(callback.ctx, kGrabRecoverable);
  lock.lock();
  changed_.wait_for(lock, kPatience, [this] { return recovered_ || run_ == Run::Stopped; });
}

// A grab may wait for a trigger as long as it likes. It ends at once, and the next one sees what has changed.
void BaseImpl::interrupt_grab() {
  std::unique_lock lock(lock_);
  if (run_ == Run::Stopped || !grabbing_) return;
  const uint32_t before = grabs_;
  stop_.set();
  changed_.wait(lock, [&] { return grabs_ != before; });
  if (run_ != Run::Stopped) stop_.reset();
}
