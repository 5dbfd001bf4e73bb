// What a live window tells in the status bar, and what follows from a click there; pause and seek bar.
#include <QDesktopServices>
#include <QFileInfo>
#include <QSlider>
#include <QStorageInfo>
#include <QUrl>
#include <algorithm>
#include <utility>

#include "app/base/app_state.h"
#include "app/base/capture_names.h"
#include "app/base/magn.h"
#include "app/capture/keep_awake.h"
#include "app/capture/live_run.h"
#include "app/capture/setting_keys.h"
#include "app/capture/status_text.h"
#include "app/imagewin/scope_frame.h"
#include "app/imagewin/scope_view.h"
#include "lintavo/lintavo.h"
#include "platform/clock.h"
#include "platform/math.h"

void LiveRun::show_status(StatusPane pane, const QString& text, int percent) const {
  if (shell().active_view() == &view_) shell().set_status(pane, text, percent);
}

void LiveRun::update_status() {
  if (closed_) return;
  const QSize size = geometry_.live_image();
  show_status(StatusPane::Size, handle_ && !size.isEmpty()
                                    ? format_text("%u %s %u", size.width(), lintavo_string("ids_mul"), size.height())
                                    : QString());
  const MagnEntry* const entry = magnifications().current();
  show_status(StatusPane::Magnification, entry ? format_text("%s: %.2f", entry->name, entry->pixelsPerMetre)
                                               : format_text("%s: 0", lintavo_string("ids_pixel")));
  show_exposure_countdown();
  tick();
}

// Each second while a source runs.
void LiveRun::tick() {
  if (closed_) return;
  if (const QString why = writer_.take_error(); !why.isEmpty()) series_failed(why);
  notice_silence();
  const bool busy = dovrin_fpreviewing(handle_) || dovrin_fcapturing(handle_);
  awake_->hold(busy, busy && kScreenAwake.read());
  UpdateFrameRateStatus();
  if (ticks_ % 2 == 0) UpdateTemperatureStatus();
  show_status(StatusPane::Source, source_text());
  show_position();
  const DovrinState state = dovrin_get_state(handle_);
  if (std::exchange(state_, state) != state) shell().refresh_commands();
  ++ticks_;
  if (state == kStateEnd) end_auto_capture();
}

// A network camera that has vanished is opened again for a while, before it counts as lost.
void LiveRun::notice_silence() {
  constexpr uint64_t kSilence = 3000;  // ms
  const bool gone = source_.kind == kSourceNetwork && platform::tick_ms() - last_frame_ > kSilence &&
                    std::ranges::find(device_list(), source_.id, &DovrinDeviceInfo::id) == device_list().end();
  if (std::exchange(silent_, gone) != gone) UpdateLiveTitle();
}

// Of files: how far they are, and the seek bar once their length is known. Else where marker and watermark stand.
void LiveRun::show_position() {
  const int64_t duration = dovrin_get_seek(handle_);
  if (duration <= 0) {
    if (source_.kind == kSourceFile || !dovrin_fpreviewing(handle_)) return show_status(StatusPane::Position, {});
    const MarkerGeo marker = marker_get_markergeo();
    const Point32 water = dovrin_water_move(handle_, 0, 0);
    return show_status(StatusPane::Position, format_text(lintavo_string("ids_video_marker"), marker.x, marker.y,
                                                         water.x, water.y, dovrin_water_rotate(handle_, 0) / 1000.0));
  }
  const int64_t position = dovrin_get_pos(handle_);
  show_status(StatusPane::Position, playback_text(position, duration));
  QSlider* const bar = frame().seek_bar();
  if (bar->isHidden()) {
    bar->setTracking(false);  // one seek when the thumb is let go
    frame().set_seek_range(0, 100);
  }
  if (!bar->isSliderDown()) frame().set_seek_position(static_cast<int>((position * 100 + duration / 2) / duration));
}

QString LiveRun::source_text() {
  if (!handle_) return {};
  if (lost_ || silent_) return format_text(lintavo_string("ids_source_lost"), title_);
  if (auto_capture())
    return auto_capture_text(static_cast<unsigned>(time_lapse_.taken()), static_cast<unsigned>(time_lapse_.total()),
                             left_out_);
  const bool recording = dovrin_fcapturing(handle_);
  if (dovrin_fbroadcasting(handle_)) return format_text(lintavo_string("ids_broadcasting"), title_);
  if (!recording && !batch()) return title_;
  if (ticks_ % 2 == 0) {  // asking the disk takes a while
    const QString path = recording ? QFileInfo(dovrin_filepath(handle_)).path() : get_record_folder();
    free_mib_ = static_cast<uint64_t>(std::max<qint64>(0, QStorageInfo(path).bytesAvailable())) >> 20;
  }
  if (!recording)
    return batch_waiting_text(batch_.done(), batch_.count(), batch_.waited(), batch_.interval(), free_mib_);
  const RecordingStatus status{
      .elapsed = static_cast<uint32_t>((platform::tick_ms() - dovrin_lcapstarttime(handle_)) / 1000),
      .time_limit = dovrin_dwtimelimit(handle_),
      .frames = dovrin_dwframecount(handle_),
      .frame_limit = dovrin_dwframelimit(handle_),
      .left_out = dovrin_frames_left_out(handle_),
      .file_kib = dovrin_filesize(handle_),
      .free_mib = free_mib_};
  return batch() ? batch_recording_text(batch_.done() + 1, batch_.count(), status) : recording_text(status);
}

void LiveRun::UpdateFrameRateStatus() {
  const TriggerStatus t = camera_pane().trigger();
  QString text;
  if (t.state == TriggerState::Sequence) {
    text = format_text("%s: %u / %u", lintavo_string("ids_frame"), t.frames, t.total);
  } else if (t.mode == TriggerMode::Software && t.state == TriggerState::Idle &&
             (dovrin_fcapturing(handle_) || batch() || auto_capture())) {
    text = lintavo_string("ids_trigger_awaited");  // of all ways to record, only the pane's button triggers by itself
  } else {
    const DovrinProperty p = dovrin_get_property(handle_);
    if (!p.rate.isEmpty() && !p.frames.isEmpty()) {
      text =
          format_text("%s: %s; %s: %s", lintavo_string("ids_framerate"), p.rate, lintavo_string("ids_frame"), p.frames);
    }
  }
  show_status(StatusPane::Rate, text);
}

void LiveRun::UpdateTemperatureStatus() {
  int16_t tenths = 0;
  const bool known = camera_.zentrix && camera_.zentrix->get_Temperature(&tenths) == S_OK;
  show_status(StatusPane::Temperature, known ? temperature_text(tenths, kCelsius.read()) : QString());
}

// ---- Long exposures

void LiveRun::exposure_changed(uint32_t microseconds) {
  exposure_ = {};
  if (camera_.zentrix) {
    exposure_.fields = static_cast<uint32_t>(std::max(1, camera_.zentrix->get_Field()));
    exposure_.tenths = microseconds / 100'000;
    exposure_.since = platform::tick_ms();
  }
  constexpr uint64_t kWorthIt = 30;  // three seconds
  if (uint64_t{exposure_.tenths} * exposure_.fields < kWorthIt) exposure_.tenths = 0;
  show_exposure_countdown();
}

void LiveRun::show_exposure_countdown() {
  if (!exposure_.tenths) {
    countdown_timer_.stop();
    return show_status(StatusPane::Exposure, {});
  }
  const uint64_t waited = (platform::tick_ms() - exposure_.since) / 100;
  const auto elapsed = static_cast<uint32_t>(std::min<uint64_t>(exposure_.tenths, waited));
  show_status(StatusPane::Exposure, exposure_text(elapsed, exposure_.tenths, exposure_.fields),
              exposure_percent(elapsed, exposure_.tenths, exposure_.fields));
  if (!countdown_timer_.isActive()) countdown_timer_.start();
}

// ---- Pause and seek

void LiveRun::TogglePause() {
  const DovrinState state = dovrin_get_state(handle_);
  if (state == kStateRunning) {
    dovrin_set_state(handle_, kStatePaused);
  } else if (state == kStatePaused || (state == kStateEnd && source_.kind == kSourceFile)) {
    dovrin_set_state(handle_, kStateRunning);
  }
  shell().refresh_commands();
}

void LiveRun::seek(int percent) {
  const int64_t duration = dovrin_get_seek(handle_);
  if (duration <= 0) return;
  dovrin_set_pos(handle_, duration * std::clamp(percent, 0, 100) / 100);
  tick();
}

// A click on the name of the source: the folder of what is being written, else its properties.
void LiveRun::click_source() {
  QString folder;
  if (auto_capture()) {
    folder = AppendCaptureSubfolder(time_lapse_folder_, capture_subfolder());
  } else if (batch()) {
    folder = get_record_folder();
  } else if (dovrin_fcapturing(handle_)) {
    folder = QFileInfo(dovrin_filepath(handle_)).path();
  } else if (source_.kind == kSourceFile) {
    folder = QFileInfo(source_.id).path();
  } else if (source_.kind == kSourceNative) {
    return shell().run_command(Cmd::ViewProperties);
  } else if (source_.kind == kSourceVideo) {
    return shell().run_command(Cmd::SourceProperties);
  }
  if (!folder.isEmpty()) QDesktopServices::openUrl(QUrl::fromLocalFile(folder));
}
