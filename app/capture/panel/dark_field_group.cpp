#include "app/capture/panel/dark_field_group.h"

#include <QCheckBox>
#include <QGridLayout>

#include "app/base/setting.h"
#include "app/capture/panel/camera_pane.h"
#include "app/capture/panel/trigger_group.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/number_box.h"

namespace panel {
namespace {

constexpr int kMostFrames = 99;
constexpr Setting<int> kFrames{"CameraDfc", "Num", 10, 1, kMostFrames, kAsUnsigned};

bool captures() {
  return camera_context().mask & kFlagDarkField;
}

}  // namespace

CCameraDfcDlg::CCameraDfcDlg() {
  auto* const grid = new QGridLayout(this);
  enable_ = add<QCheckBox>("enable");
  status_ = add<QLabel>("status");
  grid->addWidget(enable_, 0, 0);
  grid->addWidget(status_, 0, 1, Qt::AlignRight);
  capture_ = add<QPushButton>("capture");
  quantity_ = add<ui::NumberBox>("quantity", 1, kMostFrames);
  quantity_->set_number(kFrames.read());
  auto* const how_many = new QHBoxLayout;
  how_many->addWidget(label(quantity_));
  how_many->addWidget(quantity_, 1);
  grid->addWidget(capture_, 1, 0);
  grid->addLayout(how_many, 1, 1);
  import_ = add<QPushButton>("import");
  export_ = add<QPushButton>("export");
  grid->addWidget(import_, 2, 0);
  grid->addWidget(export_, 2, 1);
  auto* const help = add<QLabel>("help");
  help->setWordWrap(true);
  grid->addWidget(help, 3, 0, 1, 2);
  for (const int column : {0, 1}) grid->setColumnStretch(column, 1);
  localise("IDD_CAMERADFC");

  connect(enable_, &QCheckBox::clicked, this, [](bool on) { dovrin_dfc_enable(camera_context().handle, on); });
  connect(capture_, &QPushButton::clicked, this, &CCameraDfcDlg::OnCapture);
  connect(import_, &QPushButton::clicked, this, &CCameraDfcDlg::OnImport);
  connect(export_, &QPushButton::clicked, this, &CCameraDfcDlg::OnExport);
}

void CCameraDfcDlg::Refresh() {
  const DovrinHandle handle = camera_context().handle;
  const bool has_image = dovrin_has_dfc(handle);
  enable_->setChecked(dovrin_is_dfc(handle));
  enable_->setEnabled(has_image && port());
  export_->setEnabled(has_image);
  import_->setEnabled(port());
  quantity_->setEnabled(port() && !captures());
  const bool frames_come = dovrin_get_state(handle) != kStateStopped;
  capture_->setEnabled(captures() || (frames_come && camera_pane().trigger().state == TriggerState::Idle));
  capture_->setText(lintavo_string(captures() ? "ids_stop" : "ids_capture"));
  if (!captures()) status_->clear();
}

void CCameraDfcDlg::OnNotice(Notice notice) {
  // After a change of the picture's size the correction image is useless, and so are the frames that were captured for
  // a new one. So a running capture ends.
  if ((notice == Notice::VideoSize || notice == Notice::SourceLost) && captures()) return OnCaptureDone();
  Refresh();
}

TriggerMachine* CCameraDfcDlg::software_trigger() const {
  return pane->trigger().mode == TriggerMode::Software ? &pane->trigger_group()->machine() : nullptr;
}

void CCameraDfcDlg::OnCapture() {
  if (captures()) return OnCaptureDone();
  const int64_t frames = quantity_->number().value_or(0);
  if (frames < 1 || frames > kMostFrames) {
    quantity_->setFocus();
    ui::ask(this, format_text(lintavo_string("ids_int_minmax"), 1, kMostFrames), ui::Ask::Information);
    return;
  }
  const auto shot = software_trigger() ? pane->trigger_group()->shot() : std::nullopt;
  if (software_trigger() && !shot) return;
  kFrames.write(static_cast<int>(frames));
  live_host().resume();
  if (!dovrin_dfc_capture(camera_context().handle, static_cast<int>(frames))) return;
  SetCameraFlag(true, kFlagDarkField);
  status_->setText(format_text("%u / %u", 0, static_cast<int>(frames)));
  if (shot) software_trigger()->start_dark_field(*shot);
}

void CCameraDfcDlg::progress(unsigned done, unsigned wanted) {
  if (!captures()) return;
  if (wanted == 0) return OnCaptureDone();
  status_->setText(format_text("%u / %u", done, wanted));
  if (TriggerMachine* const trigger = software_trigger(); trigger && done < wanted) trigger->next_dark_frame();
}

void CCameraDfcDlg::OnCaptureDone() {
  dovrin_dfc_capture(camera_context().handle, 0);  // with 0 frames this call only ends a capture that is still running
  if (TriggerMachine* const trigger = software_trigger()) trigger->end_dark_field();
  SetCameraFlag(false, kFlagDarkField);
}

void CCameraDfcDlg::OnImport() {
  const auto file = ui::choose_file(this, {.kind = ui::FileQuestion::Open, .filter = lintavo_string("ids_dfc_filter")});
  if (!file) return;
  const HRESULT result = dovrin_dfc_import(camera_context().handle, file.path());
  Refresh();
  if (failed(result)) ui::ask(this, lintavo_string("ids_dfcimport_fail"), ui::Ask::Error);
}

void CCameraDfcDlg::OnExport() {
  const auto file = ui::choose_file(this, {.kind = ui::FileQuestion::Save, .filter = lintavo_string("ids_dfc_filter")});
  if (file && failed(dovrin_dfc_export(camera_context().handle, file.path())))
    ui::ask(this, lintavo_string("ids_dfcexport_fail"), ui::Ask::Error);
}

}  // namespace panel
