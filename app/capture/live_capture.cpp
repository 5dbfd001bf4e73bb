// Pictures out of a live window: snaps, stills, time-lapse, frames of trigger sequences.
#include <QDateTime>
#include <QFileInfo>
#include <QTransform>
#include <utility>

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
#include "app/imagewin/scope_frame.h"
#include "app/imagewin/scope_view.h"
#include "lintavo/lintavo.h"
#include "platform/clock.h"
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
  QRect part = use_selection && format != kFormatRaw ? captured_part(view_.selection(), live) : QRect();
  const QRectF place = still ? live_in_still() : QRectF();
  if (still && !part.isEmpty()) part = scaled_part(part, live, place) & QRect(QPoint(), dovrin_still_size(handle_));
  DovrinFacts facts;
  PackedDib frame = dovrin_grabber(handle_, format, still, part, place, &facts);
  if (!frame) return {};
  if (frame.resolution() != Point32{}) frame.set_resolution({});
  if (info) {
    const qint64 age = still ? 0 : static_cast<qint64>(platform::tick_ms() - last_frame_);  // a picture may stand
    *info = read_capture_info(source_.name, still, QDateTime::currentDateTime().addMSecs(-age));
    info->red_gain = static_cast<float>(facts.red_gain);
    info->blue_gain = static_cast<float>(facts.blue_gain);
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

void LiveRun::set_doing(Doing now) {
  const Doing before = std::exchange(doing_, now);
  if (before == now) return;
  const auto tell = [](Doing which, bool on) {
    if (which == Doing::Snap) SetCameraFlag(on, kFlagSnapPending);
    if (which == Doing::TimeLapse) SetCameraFlag(on, kFlagTimeLapse);
    if (which == Doing::Batch) SetCameraFlag(on, kFlagBatch);
  };
  tell(before, false);
  tell(now, true);
  shell().refresh_commands();
  tick();
}

// A stack that is shown is what a snap takes, and that has 24 bits.
DovrinFormat LiveRun::snap_format() const {
  return dovrin_fstacked(handle_) ? kFormatRgb : camera_pane().GetCaptureFormat();
}

// A camera that is paused or lost sends none: then the frame that is shown is taken.
bool LiveRun::takes_still() const {
  if (dovrin_get_state(handle_) != kStateRunning || dovrin_fstacked(handle_)) return false;
  if (camera_.quorlan) return camera_context().network.flags & QUORLAN_FLAG_STILL;
  return camera_.zentrix && camera_pane().NeedsStillCapture();
}

bool LiveRun::CanCaptureImage() const {
  if (doing_ != Doing::Nothing || g_full_screen) return false;
  if (source_.kind == kSourceVideo && dovrin_fcapturing(handle_) && camera_pane().NeedsStillCapture()) return false;
  // A still has samples of its own.
  return dovrin_can_grabber(handle_, takes_still() ? kFormatRgb : snap_format());
}

void LiveRun::CaptureImage() {
  if (!CanCaptureImage()) return;
  if (!takes_still()) return take_snap(false, snap_format());
  set_doing(Doing::Snap);
  const bool asked = camera_.quorlan ? succeeded(quorlan().Quorlan_Capture(camera_.quorlan, net_capture_callback,
                                                                           reinterpret_cast<void*>(window_id())))
                                     : dovrin_grabber_stillimage(handle_);
  if (!asked) no_still();
}

void LiveRun::OnNetSnapshot(const std::any& payload) {
  const auto* const snapshot = std::any_cast<NetSnapshot>(&payload);
  PackedDib image = snapshot ? net_snapshot_image(*snapshot) : PackedDib();
  if (!image) return no_still();
  set_doing(Doing::Nothing);
  image.set_resolution({});
  shell().open_image({.image = std::move(image), .calibration = capture_calibration(false)});
}

// What a network camera takes is what the window shows, so that frame stands in for it.
void LiveRun::no_still() {
  camera_.quorlan ? take_snap(false, snap_format()) : take_snap(true, camera_pane().GetCaptureFormat());
}

// The frame that is shown, or the still that has come.
void LiveRun::take_snap(bool still, DovrinFormat format) {
  CaptureInfo info;
  QRect area;
  PackedDib frame = GrabFrameWithMetadata(still, format, &info, &area, true);
  if (doing_ == Doing::Snap) set_doing(Doing::Nothing);  // before a dialog opens
  if (!frame) {
    ui::ask(&view_, lintavo_string("ids_snap_failed"), ui::Ask::Error);
  } else if (format == kFormatRaw) {
    save_raw(frame, info);
  } else {
    open_snap(std::move(frame), info, area, still);
  }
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
    snap.zoom = view_.chosen_zoom();
    if (!g_astro_mode && kSnapWithMeasurements.read()) snap.layers = view_.save_layers();
  }
  const bool layers = !snap.layers.empty();
  CScopeView* const view = shell().open_image(std::move(snap));
  // The shapes stand where they stood in the whole picture.
  if (view && layers && !area.topLeft().isNull()) view->image_moved(QTransform::fromTranslate(-area.x(), -area.y()));
}

// Raw frames go to a file at once; the user names it.
void LiveRun::save_raw(const PackedDib& frame, const CaptureInfo& info) {
  static QString folder;  // where the last one went
  if (!QFileInfo(folder).isDir()) folder = capture_folder();
  const QString name =
      capture_time_text(NameFormat::Time, QDateTime::currentDateTime()) + '.' + format_extension(raw_format());
  QWidget* const parent = shell().window();  // the live window may close meanwhile; the frame is still worth saving
  CSaveDlg dialog(parent, folder + '/' + name, save_options(), {raw_format()});
  if (!dialog.exec()) return;
  folder = QFileInfo(dialog.path()).path();
  ImageFile file;
  file.image = frame;
  file.info = info;
  std::string error;
  if (write_image_file(parent, dialog.path(), file, dialog.options(), error)) return;
  ui::ask(parent, lintavo_string("ids_savefilefail3") + '\n' + QString::fromStdString(error), ui::Ask::Error);
}

// ---- Time-lapse

bool LiveRun::can_auto_capture() const {
  if (auto_capture()) return true;
  return doing_ == Doing::Nothing && running() && !g_full_screen &&
         dovrin_can_grabber(handle_, camera_pane().GetCaptureFormat());
}

void LiveRun::ToggleAutoCapture() {
  if (auto_capture()) return end_auto_capture();
  if (!can_auto_capture()) return;
  shell().activate(&frame());  // its status bar counts
  TimeLapse plan = load_autoastro_settings();
  if (!g_astro_mode) {
    ui::Modal<CAutoDlg> dialog(&view_, camera_pane().GetCaptureFormat() == kFormatRaw);
    if (dialog.run() != QDialog::Accepted) return;
    if (!can_auto_capture()) {  // the camera was pulled out meanwhile
      ui::ask(&view_, lintavo_string("ids_timelapse_nopicture"), ui::Ask::Error);
      return;
    }
    plan = dialog->choices();
  }
  time_lapse_folder_ = capture_folder();
  fresh_ = false;
  left_out_ = 0;
  series_failed_ = false;
  time_lapse_.start(plan);
  set_doing(Doing::TimeLapse);
}

void LiveRun::end_auto_capture() {
  time_lapse_.stop();
  if (auto_capture()) set_doing(Doing::Nothing);
}

bool LiveRun::take_time_lapse_image() {
  // A picture that stands must not be saved again and again: in a pause, during a long exposure, before a trigger.
  const bool stands = dovrin_get_state(handle_) != kStateRunning || !fresh_;
  if (!time_lapse_.every_frame() && stands) {
    if (!running()) end_auto_capture();
    return false;
  }
  if (!dovrin_can_grabber(handle_, camera_pane().GetCaptureFormat())) return false;  // it changes its size
  if (writer_.full()) return ++left_out_, false;
  fresh_ = false;
  return save_series_image(time_lapse_folder_, camera_pane().GetCaptureFormat());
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
  if (auto_capture() && time_lapse_.every_frame()) time_lapse_.step();
}

// To a window or to disk, as the sequence's options say. In full screen no window can open. Each exposure is kept, also
// while their stack is shown.
void LiveRun::sequence_frame() {
  if (camera_pane().trigger().frames == 0) series_failed_ = false;
  const DovrinFormat format = camera_pane().GetCaptureFormat() == kFormatRaw ? kFormatRaw : kFormatFrame;
  const bool show = app().capture.seqMode == SequenceMode::Show && format != kFormatRaw;
  show && !g_full_screen ? take_snap(false, format) : void(save_series_image(capture_folder(), format));
}

bool LiveRun::save_series_image(const QString& folder, DovrinFormat format) {
  CaptureInfo info;
  QString error = lintavo_string("ids_snap_failed");
  const PackedDib frame = GrabFrameWithMetadata(false, format, &info, nullptr, true);
  if (frame && writer_.save(folder, frame, info, error)) return true;
  series_failed(error);
  return false;
}

void LiveRun::series_failed(const QString& why) {
  if (std::exchange(series_failed_, true)) return;
  const char* const what = auto_capture() ? "ids_video_autofail" : "ids_savefilefail3";
  end_auto_capture();
  tell_later(lintavo_string(what) + '\n' + why);  // a sequence goes on while the box is open
}

void LiveRun::tell_later(const QString& text) {
  QMetaObject::invokeMethod(
      shell().window(), [text] { ui::ask(shell().window(), text, ui::Ask::Error); }, Qt::QueuedConnection);
}
