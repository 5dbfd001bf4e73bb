#include "app/capture/panel/capture_group.h"

#include <QComboBox>
#include <QGridLayout>
#include <algorithm>

#include "app/base/shell.h"
#include "lintavo/lintavo.h"
#include "ui/icons.h"

namespace panel {
namespace {

QString size_text(int width, int height) {
  return format_text("%d %s %d", width, lintavo_string("ids_mul"), height);
}

bool raw_frames(HZentrix camera) {
  uint32_t fourcc = 0, bits = 0;
  if (!camera || failed(camera->get_RawFormat(&fourcc, &bits))) return false;
  constexpr uint32_t kFormats[] = {make_fourcc('R', 'G', 'G', 'B'), make_fourcc('G', 'R', 'B', 'G'),
                                   make_fourcc('G', 'B', 'R', 'G'), make_fourcc('B', 'G', 'G', 'R'),
                                   make_fourcc('Y', 'Y', 'Y', 'Y')};
  return std::ranges::count(kFormats, fourcc) != 0;
}

}  // namespace

CaptureGroup::CaptureGroup(const Setting<int>& format)
    : grid_(new QGridLayout(this)),
      snap_(add<QPushButton>("snap")),
      record_(add<QPushButton>("record")),
      live_(add_list("live_size", kLiveLine, [this] { choose_size(live_, false); })),
      formats_(add_list("format", kFormatLine, [this] { choose_format(); })),
      stored_format_(format) {
  snap_->setIcon(ui::icon("camera"));
  auto* const buttons = new QHBoxLayout;
  buttons->addWidget(snap_, 1);
  buttons->addWidget(record_, 1);
  grid_->addLayout(buttons, kButtons, 0, 1, 2);
  grid_->setColumnStretch(1, 1);
  connect(snap_, &QPushButton::clicked, this, [] { shell().run_command(Cmd::CaptureImage); });
  connect(record_, &QPushButton::clicked, this, [this] { record(); });
}

QComboBox* CaptureGroup::add_list(const char* name, Line line, std::function<void()> choose) {
  auto* const list = add<QComboBox>(name);
  grid_->addWidget(label(list), line, 0);
  grid_->addWidget(list, line, 1);
  connect(list, &QComboBox::activated, this, std::move(choose), Qt::QueuedConnection);
  return list;
}

void CaptureGroup::fill_list(QComboBox* list, const std::vector<DovrinCapability>& sizes, int chosen) {
  list->clear();
  for (const auto [width, height] : sizes) list->addItem(size_text(width, height));
  list->setCurrentIndex(chosen);
}

void CaptureGroup::fill_sizes() {
  sizes_ = port() ? port()->sizes() : Sizes{};
  fill_list(live_, sizes_.live, sizes_.live_index);
}

void CaptureGroup::choose_size(QComboBox* list, bool still) {
  if (port() && list->currentIndex() >= 0) port()->choose_size(list->currentIndex(), still);
  fill_sizes();  // the list shows the size that the camera uses now, since the camera may have refused the choice
}

void CaptureGroup::fill_formats() {
  const CameraContext& c = camera_context();
  formats_->clear();
  format_ = kFormatRgb;
  if (!c.handle) return;
  formats_->addItem(lintavo_string("ids_camerapane_rgb"));
  if (!raw_frames(c.camera.zentrix)) return;
  formats_->addItem(lintavo_string("ids_camerapane_raw"));
  if (stored_format_.read() != kFormatRaw) return;
  format_ = kFormatRaw;
  formats_->setCurrentIndex(format_);
  dovrin_put_capture(c.handle, format_);
}

void CaptureGroup::enable_capture() {
  const CameraContext& c = camera_context();
  const bool idle = c.handle && !(c.mask & (kFlagSnapPending | kFlagTimeLapse)), there = idle && port();
  const bool records = c.mask & kFlagRecording, video = records || c.mask & kFlagBroadcasting;
  live_->setEnabled(there && !video && live_->count() > 0);
  // Another format would end a recording of raw frames.
  formats_->setEnabled(there && !(records && format_ == kFormatRaw));
  // Snap can be used even if the source was lost, since its last picture can still be taken.
  const bool batch = c.mask & kFlagBatch;
  snap_->setEnabled(idle && !batch && !(video && NeedsStillCapture() && !sizes_.stills_in_video));
  record_->setIcon(ui::icon(records ? "stop" : "record"));
  record_->setText(lintavo_string(records ? "ids_stop" : "ids_record"));
  const bool recordable = c.kind != kSourceFile && c.kind != kSourceBroadcast;
  record_->setEnabled(there && recordable && (records || !batch) && !(c.mask & kFlagBroadcasting));
}

void CaptureGroup::record() {
  shell().run_command(Cmd::Record);
}

void CaptureGroup::choose_format() {
  format_ = formats_->currentIndex() == kFormatRaw ? kFormatRaw : kFormatRgb;
  dovrin_put_capture(camera_context().handle, format_);
  stored_format_.write(format_);
}

}  // namespace panel
