// Pictures out of a live window: snaps, stills, time-lapse, frames of trigger sequences.
#include <QDateTime>
#include <QTransform>

#include "app/base/app_state.h"
#include "app/base/capture_names.h"
#include "app/capture/auto_dlg.h"
#include "app/capture/camera_rects.h"
#include "app/capture/capture_details.h"
#include "app/capture/live_run.h"
#include "app/capture/naming_block.h"
#include "app/capture/net_snapshot.h"
#include "app/capture/setting_keys.h"
#include "app/imagewin/grid_part.h"
#include "app/imagewin/save_dialog.h"
#include "app/imagewin/save_image.h"
#include "app/imagewin/scope_view.h"
#include "lintavo/lintavo.h"
#include "platform/math.h"
#include "ui/ask.h"
#include "ui/modal.h"

namespace {

// The selection in whole pixels; empty when it isn't one that a capture takes: one that touches the last column or row
// counts as none.
QRect captured_part(const std::optional<QRectF>& selection, QSize live) {
  if (!selection) return {};
  const int left = round_int(selection->left()), top = round_int(selection->top());
  const int right = round_int(selection->right()), bottom = round_int(selection->bottom());
  const bool valid =
      left >= 0 && top >= 0 && left < right && top < bottom && right < live.width() && bottom < live.height();
  return valid ? QRect(left, top, right - left, bottom - top) : QRect();
}

// The same part of a picture of this size that lies at `place` in another one.
QRect scaled_part(const QRect& part, QSize from, const QRectF& place) {
  const double x = place.width() / from.width(), y = place.height() / from.height();
  const QPoint first(round_int(place.x() + x * part.x()), round_int(place.y() + y * part.y()));
  const QPoint end(round_int(place.x() + x * (part.x() + part.width())),
                   round_int(place.y() + y * (part.y() + part.height())));
  return {first, end - QPoint(1, 1)};
}

}  // namespace

// A still is the whole sensor, whatever region the live picture shows.
QRectF LiveRun::live_in_still() const {
  LiveGeometry whole = geometry_;
  whole.roi = {};
  const QSizeF from = whole.live_image(), to = dovrin_still_size(handle_);
  if (from.isEmpty()) return {};
  return QTransform::fromScale(to.width() / from.width(), to.height() / from.height())
      .mapRect(QRectF(rects().roi_place(), geometry_.live_image()));
}

PackedDib LiveRun::GrabFrameWithMetadata(bool still, DovrinFormat format, CaptureInfo* info, QRect* area,
                                         bool use_selection) {
  const QSize live = geometry_.live_image();
  QRect part = use_selection && format == kFormatRgb ? captured_part(view_.selection(), live) : QRect();
  const QRectF place = still ? live_in_still() : QRectF();
  if (still && !part.isEmpty()) part = scaled_part(part, live, place) & QRect(QPoint(), dovrin_still_size(handle_));
  DovrinBalance balance;
  PackedDib frame = dovrin_grabber(handle_, format, still, part, place, &balance);
  if (!frame) return {};
  if (frame.resolution() != Point32{}) frame.set_resolution({});
  if (info) {
    *info = read_capture_info(source_.name, still);
    info->red_gain = static_cast<float>(balance.red);
    info->blue_gain = static_cast<float>(balance.blue);
  }
  if (area) *area = part.isEmpty() ? QRect(0, 0, frame.width(), frame.height()) : part;
  return frame;
}

bool LiveRun::can_grab() const {
  return CanCaptureImage() && dovrin_can_grabber(handle_, kFormatRgb);
}

bool LiveRun::grab(PackedDib& frame, CaptureInfo& info, Point32& place) {
  QRect area;
  frame = GrabFrameWithMetadata(false, kFormatRgb, &info, &area, true);
  place = {area.x(), area.y()};
  return bool(frame);
}

// A magnification is the scale of the largest picture, without binning.
bool LiveRun::can_calibrate() {
  const LiveGeometry& g = geometry_;
  QString why;
  if (g.capture.isEmpty() || g.video != g.capture) {
    why = format_text(lintavo_string("ids_video_calibratemax1"), g.video.width(), g.video.height(), g.capture.width(),
                      g.capture.height());
  } else if (g.binning > 1) {
    why = format_text(lintavo_string("ids_calibrate_bin"), g.binning);
  }
  if (!why.isEmpty()) ui::ask(&view_, why, ui::Ask::Information);
  return why.isEmpty();
}

// ---- Snaps

// A camera that is paused or lost sends none: then the frame that is shown is taken. So is a stack.
bool LiveRun::takes_still() const {
  if (dovrin_get_state(handle_) != kStateRunning) return false;
  if (dovrin_fstacked(handle_) && camera_pane().GetCaptureFormat() == kFormatRgb) return false;
  if (camera_.quorlan) return camera_context().network.flags & QUORLAN_FLAG_STILL;
  return camera_.zentrix && camera_pane().NeedsStillCapture();
}

bool LiveRun::CanCaptureImage() const {
  if (!idle() || g_full_screen) return false;
  if (source_.kind == kSourceVideo && dovrin_fcapturing(handle_) && camera_pane().NeedsStillCapture()) return false;
  // A still has samples of its own.
  return dovrin_can_grabber(handle_, takes_still() ? kFormatRgb : camera_pane().GetCaptureFormat());
}

void LiveRun::set_snap_pending(bool on) {
  snap_pending_ = on;
  SetCameraFlag(on, kFlagSnapPending);
  shell().refresh_commands();
}

void LiveRun::CaptureImage() {
  if (!handle_ || !idle() || g_full_screen) return;
  if (takes_still()) {
    set_snap_pending(true);
    const bool asked = camera_.quorlan ? succeeded(quorlan().Quorlan_Capture(camera_.quorlan, net_capture_callback,
                                                                             reinterpret_cast<void*>(window_id())))
                                       : dovrin_grabber_stillimage(handle_);
    if (!asked) set_snap_pending(false);
    return;
  }
  const DovrinFormat format = camera_pane().GetCaptureFormat();
  CaptureInfo info;
  QRect area;
  PackedDib frame = GrabFrameWithMetadata(false, format, &info, &area, true);
  if (!frame) return;
  if (format == kFormatRaw) return save_raw(frame, info);
  open_snap(std::move(frame), info, area, false);
}

void LiveRun::OnStillImageReady() {
  const DovrinFormat format = camera_pane().GetCaptureFormat();
  CaptureInfo info;
  QRect area;
  PackedDib frame = GrabFrameWithMetadata(true, format, &info, &area, true);
  set_snap_pending(false);  // before a dialog opens
  if (!frame) return;
  if (format == kFormatRaw) return save_raw(frame, info);
  open_snap(std::move(frame), info, area, true);
}

void LiveRun::OnNetSnapshot(const std::any& payload) {
  set_snap_pending(false);
  const auto* const snapshot = std::any_cast<NetSnapshot>(&payload);
  PackedDib image = snapshot ? net_snapshot_image(*snapshot) : PackedDib();
  if (!image) return;
  image.set_resolution({});
  shell().open_image({.image = std::move(image), .calibration = capture_calibration(false)});
}

// Into a new image window. A live frame takes measurements and zoom along; a still has another size.
void LiveRun::open_snap(PackedDib frame, const CaptureInfo& info, const QRect& area, bool still) {
  NewImage snap{.info = info, .calibration = capture_calibration(still)};
  if (kSnapWithGrid.read()) {
    const QRectF place = still ? live_in_still() : QRectF();
    std::optional<GridPart::Enlarged> enlarged;
    if (!place.isEmpty()) {
      enlarged = {.zoom = {round_int(place.width()), geometry_.live_image().width()},
                  .size = dovrin_still_size(handle_),
                  .picture = place.topLeft().toPoint()};
    }
    if (const GridPart* grid = view_.part<GridPart>()) grid->DrawGridOnFrame(frame, {area.x(), area.y()}, enlarged);
  }
  snap.image = std::move(frame);
  if (!still) {
    snap.zoom = view_.zoom();
    if (!g_astro_mode && kSnapWithMeasurements.read()) snap.layers = view_.save_layers();
  }
  const bool layers = !snap.layers.empty();
  CScopeView* const view = shell().open_image(std::move(snap));
  // The shapes stand where they stood in the whole picture.
  if (view && layers && !area.topLeft().isNull()) view->image_moved(QTransform::fromTranslate(-area.x(), -area.y()));
}

// Raw frames go to a file at once; the user names it.
void LiveRun::save_raw(const PackedDib& frame, const CaptureInfo& info) {
  QWidget* const parent = shell().window();  // the live window may close meanwhile; the frame is still worth saving
  CSaveDlg dialog(parent,
                  get_capture_folder(kAutoFolder) + '/' +
                      capture_time_text(NameFormat::Time, QDateTime::currentDateTime()) + '.' +
                      format_extension(raw_format()),
                  save_options(), {raw_format()});
  if (!dialog.exec()) return;
  ImageFile file;
  file.image = frame;
  file.info = info;
  std::string error;
  if (write_image_file(parent, dialog.path(), file, dialog.options(), error)) return;
  ui::ask(parent, lintavo_string("ids_savefilefail3") + '\n' + QString::fromStdString(error), ui::Ask::Error);
}

// ---- Time-lapse

bool LiveRun::can_auto_capture() const {
  if (auto_.running) return true;
  return running() && !snap_pending_ && !batch_.active && !g_full_screen &&
         dovrin_can_grabber(handle_, camera_pane().GetCaptureFormat());
}

void LiveRun::ToggleAutoCapture() {
  if (auto_.running) return end_auto_capture(false);
  if (!can_auto_capture()) return;
  TimeLapse plan = load_autoastro_settings();
  if (!g_astro_mode) {
    ui::Modal<CAutoDlg> dialog(&view_, camera_pane().GetCaptureFormat() == kFormatRaw);
    if (dialog.run() != QDialog::Accepted || !can_auto_capture()) return;
    plan = dialog->choices();
  }
  auto_.folder = capture_folder();
  auto_.each_frame = plan.every_frame;
  auto_.total = plan.limited ? plan.images : 0;
  auto_timer_.setInterval(plan.interval * 1000);
  auto_.steps = 0;
  auto_.running = true;
  if (!auto_.each_frame) auto_timer_.start();
  SetCameraFlag(true, kFlagTimeLapse);
  shell().refresh_commands();
  tick();
}

void LiveRun::end_auto_capture(bool failed) {
  if (!auto_.running) return;
  auto_.running = false;
  auto_timer_.stop();
  SetCameraFlag(false, kFlagTimeLapse);
  shell().refresh_commands();
  tick();
  if (failed) ui::ask(&view_, lintavo_string("ids_video_autofail"), ui::Ask::Information);
}

void LiveRun::AutoCaptureStep() {
  if (!auto_.running) return;
  if (!auto_.each_frame) {  // the picture that stands must not be saved again and again
    if (!running()) return end_auto_capture(false);
    if (dovrin_get_state(handle_) == kStatePaused) return;
  }
  if (auto_.total && auto_.steps >= auto_.total) return end_auto_capture(false);
  ++auto_.steps;  // a step that finds a snap pending counts as well
  const DovrinFormat format = camera_pane().GetCaptureFormat();
  if (!dovrin_can_grabber(handle_, format)) return end_auto_capture(false);
  if (snap_pending_) return;
  CaptureInfo info;
  const PackedDib frame = GrabFrameWithMetadata(false, format, &info, nullptr, true);
  if (!frame || !save_capture_file(auto_.folder, frame, info)) return end_auto_capture(true);
  if (auto_.total && auto_.steps >= auto_.total) end_auto_capture(false);
}

// ---- Frames as they come

void LiveRun::OnFrameForCapture() {
  const TriggerStatus trigger = camera_pane().trigger();
  const bool native = source_.kind == kSourceNative;
  if (native && (trigger.state == TriggerState::Sequence || trigger.state == TriggerState::Armed)) sequence_frame();
  if ((native && trigger.mode != TriggerMode::Video) || camera_context().feature == kFamilyNxp) {
    camera_pane().OnFrameArrived(true);
    if (trigger.mode != TriggerMode::Video) UpdateFrameRateStatus();
  }
  if (auto_.running && auto_.each_frame) AutoCaptureStep();
}

// To a window or to disk, as the sequence's options say.
void LiveRun::sequence_frame() {
  const TriggerStatus trigger = camera_pane().trigger();
  if (trigger.frames == 0) sequence_failed_ = false;
  const DovrinFormat format = camera_pane().GetCaptureFormat();
  if (app().capture.seqMode == SequenceMode::Show && format == kFormatRgb) return CaptureImage();
  CaptureInfo info;
  const PackedDib frame = GrabFrameWithMetadata(false, format, &info, nullptr, true);
  if ((frame && save_capture_file(capture_folder(), frame, info)) || sequence_failed_) return;
  sequence_failed_ = true;
  // Later: the sequence goes on while the box is open.
  platform::post_call(window_id(),
                      [this] { ui::ask(&view_, lintavo_string("ids_video_autofail"), ui::Ask::Information); });
}
