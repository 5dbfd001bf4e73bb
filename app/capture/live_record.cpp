// Recordings of a live window, one at a time or as a batch, and broadcasts.
#include "app/base/app_state.h"
#include "app/base/capture_names.h"
#include "app/capture/batch_plan.h"
#include "app/capture/live_run.h"
#include "app/imagewin/scope_frame.h"
#include "app/imagewin/scope_view.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

void LiveRun::update_capture_flags() {
  SetCameraFlag(dovrin_fcapturing(handle_), kFlagRecording);
  SetCameraFlag(dovrin_fbroadcasting(handle_), kFlagBroadcasting);
}
void LiveRun::recording_changed() {
  update_capture_flags();
  shell().refresh_commands();
  tick();
}

bool LiveRun::can_start_file() const {
  return view_.kind() == Live && running() && !dovrin_fcapturing(handle_) && !dovrin_fbroadcasting(handle_);
}
bool LiveRun::can_record() const {
  return dovrin_fcapturing(handle_) || (doing_ == Doing::Nothing && can_start_file());
}
bool LiveRun::can_batch_record() const {
  return batch() || (doing_ == Doing::Nothing && source_.kind == kSourceNative && can_start_file());
}

// The next file of the naming settings. ask: the user may name it. False: error tells why, unless the user gave up.
bool LiveRun::start_file(bool ask, QString& error) {
  const auto next = make_record_path(ask, &view_);
  return next && dovrin_start_capture_astro(handle_, next->path, static_cast<uint32_t>(next->time_limit),
                                            static_cast<uint32_t>(next->frame_limit), error);
}

void LiveRun::ToggleRecord() {
  if (!can_record()) return;
  if (dovrin_fcapturing(handle_)) {
    dovrin_stop_capture(handle_);
    recording_changed();
    return OnRecordingEnded();
  }
  shell().activate(&frame());  // what is recorded is seen, and its status bar counts
  ticks_ = 0;
  QString error;
  if (!g_astro_mode) {
    dovrin_start_capture_micro(handle_, get_capture_folder(kRecordFolder), &view_);
  } else if (!start_file(true, error) && !error.isEmpty()) {
    ui::ask(&view_, error, ui::Ask::Error);
  }
  if (handle_) recording_changed();
}

void LiveRun::OnCaptureState(DovrinCaptureEnd how, const std::any& payload) {
  recording_changed();
  if (how == kCaptureAtLimit) return OnRecordingEnded();
  if (batch()) end_batch();
  const QString* const text = std::any_cast<QString>(&payload);
  ui::ask(&view_, text ? *text : lintavo_string("ids_video_autofail"), ui::Ask::Error);
}

// ---- Batch

void LiveRun::ToggleBatchRecord() {
  if (batch()) return end_batch();
  if (!can_batch_record()) return;
  shell().activate(&frame());
  if (!kLimitTimeOn.read() && !kLimitFrameOn.read()) {
    const ui::Answer answer = ui::ask(&view_, lintavo_string("ids_batch_nolimit"), ui::Ask::OkCancel);
    if (answer != ui::Answer::Ok || !can_batch_record()) return;
  }
  set_doing(Doing::Batch);
  batch_.start(BatchPlan::stored());
}

void LiveRun::next_of_batch() {
  ticks_ = 0;
  QString error;
  if (can_start_file() && start_file(false, error)) return recording_changed();
  end_batch();
  ui::ask(&view_, lintavo_string("ids_video_autofail") + '\n' + error, ui::Ask::Error);
}

// At its limit, or stopped by the record command.
void LiveRun::OnRecordingEnded() {
  if (batch() && !dovrin_fcapturing(handle_) && !batch_.recorded()) end_batch();
}

void LiveRun::end_batch() {
  batch_.stop();
  set_doing(Doing::Nothing);
  dovrin_stop_capture(handle_);
  recording_changed();
}

// ---- Broadcast

bool LiveRun::can_broadcast() const {
  if (dovrin_fbroadcasting(handle_)) return true;
  return view_.kind() == Live && doing_ == Doing::Nothing && !dovrin_fcapturing(handle_) &&
         (source_.kind == kSourceNative || source_.kind == kSourceVideo);
}

void LiveRun::ToggleBroadcast() {
  if (!can_broadcast()) return;
  dovrin_broadcast(handle_, !dovrin_fbroadcasting(handle_), &view_);
  if (handle_) recording_changed();
}
