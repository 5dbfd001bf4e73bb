#include "app/capture/auto_dlg.h"

#include <QVBoxLayout>

#include "app/base/app_state.h"
#include "app/capture/naming_block.h"

CAutoDlg::CAutoDlg(QWidget* parent, bool raw) : ui::Dialog(parent) {
  timing_ = new TimeLapseBlock({.every_frame = read_flag("Auto", "CaptureAll", false),
                                .interval = read_setting("Auto", "Slot", 6, 1, TimeLapse::kLongestInterval),
                                .limited = read_flag("Auto", "Limit", true),
                                .images = read_setting("Auto", "Times", 100, 1, TimeLapse::kMostImages)},
                               this);
  naming_ = NamingBlock::of_captures(raw, this);
  auto* const rows = new QVBoxLayout(this);
  rows->addWidget(timing_);
  rows->addWidget(naming_);
  rows->addWidget(add_buttons());
  localise("IDD_AUTO");
}

void CAutoDlg::accept() {
  if (!naming_->check() || !timing_->check()) return;
  const TimeLapse chosen = choices();
  const platform::SettingsBatch batch;
  write_setting("Auto", "CaptureAll", chosen.every_frame);
  write_setting("Auto", "Slot", chosen.interval);
  write_setting("Auto", "Limit", chosen.limited);
  write_setting("Auto", "Times", chosen.images);
  naming_->set_capture_folder();
  QDialog::accept();
}
