#include "app/capture/panel/resolution_group.h"

#include <QComboBox>
#include <QGridLayout>
#include <QSignalBlocker>
#include <algorithm>

#include "app/base/app_state.h"
#include "app/base/shell.h"
#include "lintavo/lintavo.h"
#include "ui/icons.h"

namespace panel {
namespace {

constexpr int kSnap = 1092, kRecord = 1101, kLive = 1143, kStill = 1147, kFormat = 1152;
constexpr uint32_t kVideoRuns = kFlagRecording | kFlagBroadcasting, kPicturesRun = kFlagSnapPending | kFlagTimeLapse;

QString size_text(QSize size) {
  return format_text("%d %s %d", size.width(), lintavo_string("ids_mul"), size.height());
}

// As dovrin_set_esize takes it from a video device.
uint32_t packed(QSize size) {
  return static_cast<uint32_t>(size.height() & 0xFFFF) << 16 | static_cast<uint32_t>(size.width() & 0xFFFF);
}

using Sizes = std::vector<DovrinCapability>;

void add_sizes(QComboBox* list, const Sizes& sizes, bool each_once) {
  for (const DovrinCapability& c : sizes) {
    const QSize size(c.width, c.height);
    if (!each_once || list->findText(size_text(size)) < 0) list->addItem(size_text(size), packed(size));
  }
}
void select(QComboBox* list, QSize size) {
  const int index = list->findText(size_text(size));
  if (index >= 0) list->setCurrentIndex(index);
}

IZentrixStillImage* stills_of(HZentrix camera) {
  void* found = nullptr;
  if (!camera || failed(camera->QueryInterface(kIidZentrixStillImage, &found))) return nullptr;
  auto* const stills = static_cast<IZentrixStillImage*>(found);
  return stills->get_StillResolutionNumber() > 0 ? stills : nullptr;
}

bool raw_frames(HZentrix camera) {
  uint32_t fourcc = 0, bits = 0;
  if (!camera || failed(camera->get_RawFormat(&fourcc, &bits))) return false;
  constexpr uint32_t kFormats[] = {make_fourcc('R', 'G', 'G', 'B'), make_fourcc('G', 'R', 'B', 'G'),
                                   make_fourcc('G', 'B', 'R', 'G'), make_fourcc('B', 'G', 'G', 'R'),
                                   make_fourcc('Y', 'Y', 'Y', 'Y')};
  return std::ranges::count(kFormats, fourcc) != 0;
}

DovrinFormat stored_format() {
  return read_setting("CameraPreview", "eCapture", 0, INT_MIN, INT_MAX) == 1 ? kFormatRaw : kFormatRgb;
}

}  // namespace

CCameraPreviewDlg::CCameraPreviewDlg() : format_(kFormatRgb) {
  setObjectName("CCameraPreviewDlg");
  auto* const rows = new QGridLayout(this);
  auto* const buttons = new QHBoxLayout;
  const auto push = [&](int id, const char* icon, Cmd command) {
    auto* const button = add<QPushButton>(id);
    button->setIcon(ui::icon(icon));
    buttons->addWidget(button, 1);
    connect(button, &QPushButton::clicked, this, [command] { shell().run_command(command); });
  };
  push(kSnap, "camera", Cmd::CaptureImage);
  push(kRecord, "record", Cmd::Record);
  rows->addLayout(buttons, 0, 0, 1, 2);
  const auto list = [&](int row, int id, void (CCameraPreviewDlg::*choose)()) {
    auto* const box = add<QComboBox>(id);
    rows->addWidget(label(id), row, 0);
    rows->addWidget(box, row, 1);
    // From the event loop: the list has closed by then, and a new size takes a moment.
    connect(box, &QComboBox::activated, this, choose, Qt::QueuedConnection);
    return box;
  };
  live_ = list(1, kLive, &CCameraPreviewDlg::choose_live);
  still_ = list(2, kStill, &CCameraPreviewDlg::choose_still);
  formats_ = list(3, kFormat, &CCameraPreviewDlg::choose_format);
  rows->setColumnStretch(1, 1);
  localise("IDD_CAMERAPREVIEW");
  Refresh();
}

void CCameraPreviewDlg::Refresh() {
  chosen_still_ = -1;
  fill();
  fill_formats();
  enable();
}

void CCameraPreviewDlg::OnCameraFlags(bool, uint32_t flag) {
  if (flag & kNoticeVideoSize) fill();
  enable();
}

// A source may know its sizes only when its first frame is there.
void CCameraPreviewDlg::fill() {
  const CameraContext& c = camera_context();
  const HZentrix camera = c.camera.zentrix;
  live_->clear();
  still_->clear();
  const Sizes live = dovrin_get_capability(c.handle);
  const QSize size = dovrin_video_size(c.handle), still_size = dovrin_stillimage_size(c.handle);
  auto* const camera_stills = stills_of(camera);
  has_stills_ = camera_stills || (c.kind == kSourceVideo && dovrin_has_stillimage(c.handle)) ||
                (c.kind == kSourceNetwork && !still_size.isEmpty());
  const Sizes stills = has_stills_ ? dovrin_get_stillimage_capability(c.handle) : live;
  single_still_ = camera && has_stills_ && stills.size() == 1 && live.size() > 1;
  live_twice_ = false;
  for (size_t i = 0; has_stills_ && camera && i < live.size(); ++i) {
    live_twice_ |= std::count(live.begin(), live.begin() + static_cast<ptrdiff_t>(i), live[i]) > 0;
  }

  add_sizes(live_, live, !camera);
  const bool from_live = single_still_ && size != still_size;
  add_sizes(still_, from_live ? live : stills, !camera);
  if (!camera) {
    select(live_, size);
    select(still_, has_stills_ ? still_size : size);
    return;
  }
  uint32_t index = 0;
  if (succeeded(camera->get_eSize(&index))) live_->setCurrentIndex(static_cast<int>(index));
  if (single_still_) {
    still_->setCurrentIndex(chosen_still_ >= 0 && chosen_still_ < still_->count() ? chosen_still_ : 0);
  } else if (!has_stills_) {
    still_->setCurrentIndex(live_->currentIndex());
  } else if (succeeded(camera_stills->get_StillIndex(&index))) {
    still_->setCurrentIndex(static_cast<int>(index));
  }
}

void CCameraPreviewDlg::fill_formats() {
  const CameraContext& c = camera_context();
  formats_->clear();
  format_ = kFormatRgb;
  if (!c.handle) return;
  formats_->addItem(lintavo_string("ids_camerapane_rgb"));
  if (!raw_frames(c.camera.zentrix)) return;
  formats_->addItem(lintavo_string("ids_camerapane_raw"));
  format_ = stored_format();
  formats_->setCurrentIndex(format_);
  if (format_ == kFormatRaw) dovrin_put_capture(c.handle, format_);
}

void CCameraPreviewDlg::enable() {
  const CameraContext& c = camera_context();
  const bool pictures = c.mask & kPicturesRun, video = c.mask & kVideoRuns, idle = c.handle && !pictures;
  live_->setEnabled(idle && !video && live_->count() > 0);
  still_->setEnabled(idle && has_stills_ && (!video || c.kind == kSourceNative));
  formats_->setEnabled(idle);
  at(kSnap)->setEnabled(idle && !(c.kind == kSourceVideo && video && NeedsStillCapture()));

  const bool records = c.mask & kFlagRecording;
  auto* const record = at<QPushButton>(kRecord);
  record->setIcon(ui::icon(records ? "stop" : "record"));
  record->setText(lintavo_string(records ? "ids_stop" : "ids_record"));
  const bool recordable = c.kind != kSourceFile && c.kind != kSourceBroadcast;
  record->setEnabled(idle && recordable && !(c.mask & kFlagBroadcasting));
}

void CCameraPreviewDlg::choose_live() {
  const CameraContext& c = camera_context();
  const int index = live_->currentIndex();
  if (index < 0) return;
  if (c.kind == kSourceVideo) return live_host().set_resolution(live_->currentData().toUInt(), false);
  uint32_t now = 0;
  if (!c.camera.zentrix || failed(c.camera.zentrix->get_eSize(&now)) || static_cast<int>(now) == index) return;
  live_host().set_resolution(static_cast<uint32_t>(index), false);
  fill();  // as the camera has it now, also when it refused
}

void CCameraPreviewDlg::choose_still() {
  const CameraContext& c = camera_context();
  const int index = still_->currentIndex();
  if (index < 0 || !has_stills_) return;
  if (single_still_) {
    chosen_still_ = index;
  } else if (c.kind == kSourceVideo) {
    live_host().set_resolution(still_->currentData().toUInt(), true);
  } else if (c.kind == kSourceNative) {
    live_host().set_resolution(static_cast<uint32_t>(index), true);
  }
  enable();
}

void CCameraPreviewDlg::choose_format() {
  format_ = formats_->currentIndex() == 1 ? kFormatRaw : kFormatRgb;
  const CameraContext& c = camera_context();
  if (c.kind == kSourceNative) dovrin_put_capture(c.handle, format_);
  write_setting("CameraPreview", "eCapture", format_);
}

bool CCameraPreviewDlg::NeedsStillCapture() const {
  if (single_still_ && still_->currentIndex() > 0) return false;
  if (!single_still_ && live_twice_ && live_->currentIndex() != still_->currentIndex()) return true;
  const LiveGeometry& g = g_live_geometry;
  return !g.still.isEmpty() && g.still != g.video;
}

}  // namespace panel
