#include "app/capture/panel/trigger_machine.h"

#include <algorithm>
#include <utility>

#include "ui/wait_cursor.h"

namespace panel {
namespace {

constexpr uint16_t kCancel = 0, kUntilCancelled = 0xFFFF;
constexpr int kForVideo = 0, kForTriggers = 1;

}  // namespace

void TriggerMachine::attach(const CameraContext& context) {
  camera_ = context.camera.zentrix;
  times_ = camera_face<IZentrixInternal>(camera_, kIidZentrixInternal);
  handle_ = context.handle;
  flags_ = context.model.flags;
  status_ = {};
  dark_field_ = false;
}

// ---- Exposure times

uint32_t TriggerMachine::video_time() const {
  uint32_t time = 0;
  // In video mode the camera itself is asked, since automatic exposure may have changed its time. In other modes the
  // stored time is valid.
  if (status_.mode == TriggerMode::Video) {
    if (camera_) camera_->get_ExpoTime(&time);
  } else if (times_) {
    times_->get_ModeExpoTime(kForVideo, &time);
  }
  return time;
}
uint32_t TriggerMachine::trigger_time() const {
  uint32_t min = 0, max = 0, time = 0;
  if (times_ && succeeded(times_->get_ModeExpoTime(kForTriggers, &time))) return time;
  if (camera_) camera_->get_ExpTimeRange(&min, &max, &time);
  return time;
}
void TriggerMachine::put_video_time(uint32_t time) {
  if (times_ && time) times_->put_ModeExpoTime(kForVideo, time);
}
void TriggerMachine::put_trigger_time(uint32_t time) {
  if (times_) times_->put_ModeExpoTime(kForTriggers, time);
}

void TriggerMachine::apply_times() {
  const int which = status_.mode == TriggerMode::Video ? kForVideo : kForTriggers;
  uint32_t time = 0;
  if (times_ && succeeded(times_->get_ModeExpoTime(which, &time))) times_->put_ModeExpoTime(which, time);
}

// ---- Modes and actions

void TriggerMachine::set_mode(TriggerMode mode) {
  if (!camera_ || mode == status_.mode) return;
  const uint32_t video = video_time();
  put_video_time(video);
  {
    const ui::WaitCursor wait;
    if (succeeded(camera_->put_Option(ZENTRIX_OPTION_TRIGGER, static_cast<int>(mode)))) status_ = {.mode = mode};
  }
  live_host().exposure_changed(status_.mode == TriggerMode::Video ? video : 0);
  enter(status_.state);
}

void TriggerMachine::enter(TriggerState state) {
  status_.state = state;
  dovrin_put_trigger(handle_, status_.mode);
  changed();
  live_host().UpdateFrameRateStatus();
}

void TriggerMachine::expose(Shot shot) {
  camera_->put_ExpoAGain(shot.gain);
  put_trigger_time(time_ = shot.time);
  live_host().exposure_changed(status_.mode == TriggerMode::Software ? shot.time : 0);
}

void TriggerMachine::trigger(uint16_t frames) {
  triggered_ = clock_();
  camera_->Trigger(frames);
}

void TriggerMachine::start(TriggerState state, Shot shot, unsigned frames) {
  if (status_.mode == TriggerMode::Video || dark_field_) return;
  live_host().resume();
  status_.frames = 0;
  status_.total = frames;
  expose(shot);
  enter(state);
  const bool endless = state == TriggerState::Loop || state == TriggerState::Recording;
  trigger(endless && !single_frames() ? kUntilCancelled : 1);
}

void TriggerMachine::stop() {
  if (status_.state == TriggerState::Idle) return;
  camera_->Trigger(kCancel);
  live_host().exposure_changed(0);
  enter(TriggerState::Idle);
}

void TriggerMachine::restarted() {
  if (status_.mode == TriggerMode::Video) return;
  camera_->put_Option(ZENTRIX_OPTION_TRIGGER, static_cast<int>(status_.mode));
  if (status_.state != TriggerState::Armed) stop();
}

// ---- Dark field

void TriggerMachine::start_dark_field(Shot shot) {
  if (status_.mode != TriggerMode::Software || status_.state != TriggerState::Idle) return;
  dark_field_ = true;
  expose(shot);
  trigger(1);
}
void TriggerMachine::next_dark_frame() {
  if (dark_field_) trigger(1);
}
void TriggerMachine::end_dark_field() {
  if (!std::exchange(dark_field_, false)) return;
  camera_->Trigger(kCancel);
  live_host().exposure_changed(0);
}

// ---- Frames

bool TriggerMachine::awaits_frame() const {
  if (status_.state == TriggerState::Idle) return dark_field_;
  if (status_.state == TriggerState::Armed) return false;
  return status_.state == TriggerState::Single || status_.state == TriggerState::Sequence || single_frames();
}

void TriggerMachine::OnFrameArrived(bool arrived) {
  if (!arrived) {
    if (awaits_frame()) camera_->Trigger(1);
    return;
  }
  if (status_.state == TriggerState::Idle) return;
  ++status_.frames;
  if (!awaits_frame()) return;
  const bool counted = status_.state == TriggerState::Sequence && status_.frames >= status_.total;
  if (!counted && status_.state != TriggerState::Single) return trigger(1);
  live_host().exposure_changed(0);
  enter(TriggerState::Idle);
}

void TriggerMachine::watch() {
  const uint64_t time = time_, limit = std::max(time * 102 / 100 / 1000, time / 1000 + 5000);
  if (awaits_frame() && clock_() - triggered_ > limit) trigger(1);
}

}  // namespace panel
