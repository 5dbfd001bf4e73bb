#include "app/capture/auto_dlg.h"

#include <QVBoxLayout>

#include "app/base/setting.h"
#include "app/capture/naming_block.h"

namespace {
constexpr Setting<bool> kEveryFrame{"Auto", "CaptureAll"}, kLimited{"Auto", "Limit", true};
constexpr Setting<int> kInterval{"Auto", "Slot", 6, 1, TimeLapse::kLongestInterval};
constexpr Setting<int> kImages{"Auto", "Times", 100, 1, TimeLapse::kMostImages};
}  // namespace

CAutoDlg::CAutoDlg(QWidget* parent, bool raw) : ui::Dialog(parent) {
  timing_ = new TimeLapseBlock({.every_frame = kEveryFrame.read(),
                                .interval = kInterval.read(),
                                .limited = kLimited.read(),
                                .images = kImages.read()},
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
  kEveryFrame.write(chosen.every_frame);
  kInterval.write(chosen.interval);
  kLimited.write(chosen.limited);
  kImages.write(chosen.images);
  naming_->set_capture_folder();
  QDialog::accept();
}
