#include "app/capture/live_status.h"

#include <QDesktopServices>
#include <QFileInfo>
#include <QSlider>
#include <QUrl>
#include <algorithm>

#include "app/base/capture_names.h"
#include "app/base/magn.h"
#include "app/base/setting_keys.h"
#include "app/capture/recordings.h"
#include "app/capture/series.h"
#include "app/capture/status_text.h"
#include "app/imagewin/scope_frame.h"
#include "app/imagewin/scope_view.h"
#include "lintavo/lintavo.h"
#include "platform/clock.h"

LiveStatus::LiveStatus(const LiveSource& source, const Series& series, Recordings& recordings)
    : source_(source), series_(series), recordings_(recordings) {
  countdown_.setInterval(100);
  countdown_.callOnTimeout([this] { show_countdown(); });
}

void LiveStatus::show(StatusPane pane, const QString& text, int percent) const {
  if (shell().active_view() == &source_.view()) shell().set_status(pane, text, percent);
}

void LiveStatus::update() {
  const QSize size = source_.geometry().live_image();
  show(StatusPane::Size, source_.handle() && !size.isEmpty()
                             ? format_text("%u %s %u", size.width(), lintavo_string("ids_mul"), size.height())
                             : QString());
  const MagnEntry* const entry = magnifications().current();
  const QString what = entry ? entry->name : lintavo_string("ids_pixel");
  // Without a magnification, the picture may have a calibration of its own, as a film does.
  const double scale = entry ? entry->pixelsPerMetre : source_.view().calibration();
  show(StatusPane::Magnification, what + ": " + (scale > 0 ? format_text("%.2f", scale) : QString("0")));
  show_countdown();
  tick();
}

void LiveStatus::tick() {
  show_rate();
  if (ticks_++ % 2 == 0) show_temperature();
  QString text = source_.name();
  if (series_.auto_capture()) {
    text = series_.status();
  } else if (const QString recording = recordings_.status(); !recording.isEmpty()) {
    text = recording;
  }
  show(StatusPane::Source, text);
  show_position();
}

// For a file, shows the position and the seek bar. For a camera, shows the places of marker and watermark.
void LiveStatus::show_position() {
  const DovrinHandle handle = source_.handle();
  const int64_t duration = dovrin_get_seek(handle);
  if (duration <= 0) {
    if (source_.info().kind == kSourceFile || !dovrin_fpreviewing(handle)) return show(StatusPane::Position, {});
    const MarkerGeo marker = marker_get_markergeo();
    const Point32 water = dovrin_water_move(handle, 0, 0);
    return show(StatusPane::Position, format_text(lintavo_string("ids_video_marker"), marker.x, marker.y, water.x,
                                                  water.y, dovrin_water_rotate(handle, 0) / 1000.0));
  }
  const int64_t position = dovrin_get_pos(handle);
  show(StatusPane::Position, playback_text(position, duration));
  CScopeFrame& frame = *source_.view().frame();
  QSlider* const bar = frame.seek_bar();
  if (bar->isHidden()) {
    bar->setTracking(false);  // the film jumps only once, when the user releases the slider
    frame.set_seek_range(0, 100);
  }
  if (!bar->isSliderDown()) frame.set_seek_position(static_cast<int>((position * 100 + duration / 2) / duration));
}

void LiveStatus::show_rate() {
  const TriggerStatus t = camera_pane().trigger();
  const DovrinProperty p = dovrin_get_property(source_.handle());
  QString text;
  if (t.state == TriggerState::Sequence) {
    text = format_text("%s: %u / %u", lintavo_string("ids_frame"), t.frames, t.total);
  } else if (!p.rate.isEmpty() && !p.frames.isEmpty()) {
    text =
        format_text("%s: %s; %s: %s", lintavo_string("ids_framerate"), p.rate, lintavo_string("ids_frame"), p.frames);
  }
  show(StatusPane::Rate, text);
}

void LiveStatus::show_temperature() {
  HZentrix camera = source_.camera().zentrix;
  int16_t tenths = 0;
  const bool known = camera && camera->get_Temperature(&tenths) == S_OK;
  show(StatusPane::Temperature, known ? temperature_text(tenths, kCelsius.read()) : QString());
}

// ---- Long exposures

void LiveStatus::exposure_changed(uint32_t microseconds) {
  exposure_ = {};
  if (HZentrix camera = source_.camera().zentrix) {
    exposure_.fields = static_cast<uint32_t>(std::max(1, camera->get_Field()));
    exposure_.tenths = microseconds / 100'000;
    exposure_.since = platform::tick_ms();
  }
  // Only frames that take at least three seconds have a countdown; the unit is a tenth of a second.
  constexpr uint64_t kWorthIt = 30;
  if (uint64_t{exposure_.tenths} * exposure_.fields < kWorthIt) exposure_.tenths = 0;
  show_countdown();
}

void LiveStatus::exposure_began() {
  exposure_.since = platform::tick_ms();
  if (exposure_.tenths) show_countdown();
}

void LiveStatus::show_countdown() {
  if (!exposure_.tenths) {
    countdown_.stop();
    return show(StatusPane::Exposure, {});
  }
  const uint64_t waited = (platform::tick_ms() - exposure_.since) / 100;
  const auto elapsed = static_cast<uint32_t>(std::min<uint64_t>(exposure_.tenths, waited));
  show(StatusPane::Exposure, exposure_text(elapsed, exposure_.tenths, exposure_.fields),
       exposure_percent(elapsed, exposure_.tenths, exposure_.fields));
  if (!countdown_.isActive()) countdown_.start();
}

void LiveStatus::click_source() {
  QString folder =
      series_.auto_capture() ? AppendCaptureSubfolder(series_.folder(), capture_subfolder()) : recordings_.folder();
  if (folder.isEmpty()) {
    if (source_.info().kind == kSourceNative) return shell().run_command(Cmd::ViewProperties);
    if (source_.info().kind == kSourceVideo) return shell().run_command(Cmd::SourceProperties);
    if (source_.info().kind != kSourceFile) return;
    folder = QFileInfo(source_.info().id).path();
  }
  QDesktopServices::openUrl(QUrl::fromLocalFile(folder));
}
