// Recordings of a live window, one at a time or as a batch, and broadcasts.
#include "app/base/app_state.h"
#include "app/base/capture_names.h"
#include "app/capture/batch_plan.h"
#include "app/capture/live_run.h"
#include "app/imagewin/scope_view.h"
#include "lintavo/lintavo.h"
#include "platform/clock.h"
#include "ui/ask.h"

void LiveRun::update_capture_flags() {
  SetCameraFlag(dovrin_fcapturing(handle_), kFlagRecording);
  SetCameraFlag(dovrin_fbroadcasting(handle_), kFlagBroadcasting);
}

bool LiveRun::may_start_recording() const {
  return handle_ && view_.kind() == Live && !snap_pending_ && !auto_.running && !dovrin_fbroadcasting(handle_) &&
         running();
}
bool LiveRun::can_record() const {
  return dovrin_fcapturing(handle_) || may_start_recording();
}
bool LiveRun::can_batch_record() const {
  return batch_.active || (may_start_recording() && !dovrin_fcapturing(handle_) && source_.kind == kSourceNative);
}

// The next file of the naming settings. ask: the user may name it.
bool LiveRun::start_file(bool ask) {
  const auto next = make_record_path(ask, &view_);
  if (!next || !handle_) return false;  // given up, or the camera went meanwhile
  QString error;
  if (dovrin_start_capture_astro(handle_, next->path, static_cast<uint32_t>(next->time_limit),
                                 static_cast<uint32_t>(next->frame_limit), error))
    return true;
  if (!batch_.active) ui::ask(&view_, error, ui::Ask::Error);
  return false;
}

void LiveRun::ToggleRecord() {
  if (dovrin_fcapturing(handle_)) {
    dovrin_stop_capture(handle_);
    update_capture_flags();
    if (batch_.active) OnRecordingEnded();
  } else if (may_start_recording() && !batch_.active) {
    ticks_ = 0;
    if (g_astro_mode) {
      start_file(true);
    } else {
      dovrin_start_capture_micro(handle_, get_capture_folder(kRecordFolder), &view_);
    }
    if (!handle_) return;
    update_capture_flags();
  }
  shell().refresh_commands();
  tick();
}

void LiveRun::OnCaptureState(DovrinCaptureEnd how, const std::any& payload) {
  update_capture_flags();
  shell().refresh_commands();
  if (how == kCaptureAtLimit) return OnRecordingEnded();
  if (batch_.active) end_batch(false);
  tick();
  const QString* const text = std::any_cast<QString>(&payload);
  ui::ask(&view_, text ? *text : lintavo_string("ids_video_autofail"), ui::Ask::Error);
}

// ---- Batch

void LiveRun::ToggleBatchRecord() {
  if (batch_.active) return end_batch(false);
  if (!can_batch_record()) return;
  const BatchPlan plan = BatchPlan::stored();
  batch_ = {
      .active = true, .count = static_cast<unsigned>(plan.videos), .interval = static_cast<uint32_t>(plan.interval)};
  next_of_batch();
}

void LiveRun::next_of_batch() {
  if (!batch_.active) return;
  batch_.waits_since = 0;
  ticks_ = 0;
  if (!may_start_recording() || dovrin_fcapturing(handle_) || !start_file(false)) return end_batch(true);
  update_capture_flags();
  shell().refresh_commands();
  tick();
}

// At its limit, or stopped by the record command.
void LiveRun::OnRecordingEnded() {
  if (!batch_.active || dovrin_fcapturing(handle_)) return;
  if (++batch_.done >= batch_.count) return end_batch(false);
  batch_.waits_since = platform::tick_ms();
  batch_timer_.start(static_cast<int>(batch_.interval * 1000));
}

void LiveRun::end_batch(bool failed) {
  batch_ = {};
  batch_timer_.stop();
  if (dovrin_fcapturing(handle_)) dovrin_stop_capture(handle_);
  update_capture_flags();
  shell().refresh_commands();
  tick();
  if (failed) ui::ask(&view_, lintavo_string("ids_video_autofail"), ui::Ask::Information);
}

// ---- Broadcast

bool LiveRun::can_broadcast() const {
  if (dovrin_fbroadcasting(handle_)) return true;
  return view_.kind() == Live && idle() && dovrin_fsource(handle_) && !dovrin_fcapturing(handle_) &&
         (source_.kind == kSourceNative || source_.kind == kSourceVideo);
}

void LiveRun::ToggleBroadcast() {
  if (!can_broadcast()) return;
  dovrin_broadcast(handle_, !dovrin_fbroadcasting(handle_), &view_);
  if (!handle_) return;
  update_capture_flags();
  shell().refresh_commands();
}
