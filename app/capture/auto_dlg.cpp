#include "app/capture/auto_dlg.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QRadioButton>
#include <QSpinBox>

#include "app/base/capture_names.h"
#include "app/capture/naming_block.h"

namespace {
constexpr int kEveryFrame = 1197, kTimeSlot = 1207, kInterval = 1027, kLimit = 1030, kTimes = 1034;
}

CAutoDlg::CAutoDlg(QWidget* parent, bool raw) : ui::Dialog(parent) {
  const CaptureSettings& c = app().capture;
  const bool all = read_flag("Auto", "CaptureAll", false);
  add<QRadioButton>(kEveryFrame)->setChecked(all);
  add<QRadioButton>(kTimeSlot)->setChecked(!all);
  const auto number = [this](int id, int value, int last) {
    auto* const box = add<QSpinBox>(id);
    box->setRange(1, last);
    box->setValue(value);
  };
  number(kInterval, read_setting("Auto", "Slot", 6, 1, 3600), 3600);
  number(kTimes, read_setting("Auto", "Times", 100, 1, 99999), 99999);
  add<QCheckBox>(kLimit)->setChecked(read_flag("Auto", "Limit", true));
  naming_ = new NamingBlock({.folder = get_capture_folder("Auto"),
                             .subdir = c.autoSubdir,
                             .name_format = c.nameFormat,
                             .prefix = c.prefix,
                             .extension = c.extension},
                            raw ? list_raw_formats() : list_writable_formats(), this);

  auto* const rows = new QGridLayout(this);
  rows->addWidget(at(kEveryFrame), 0, 0, 1, 2);
  rows->addWidget(at(kTimeSlot), 1, 0);
  rows->addWidget(at(kInterval), 1, 1);
  rows->addWidget(at(kLimit), 2, 0);
  rows->addWidget(at(kTimes), 2, 1);
  rows->addWidget(naming_, 3, 0, 1, 3);
  rows->addWidget(add_buttons(), 4, 0, 1, 3);
  rows->setColumnStretch(2, 1);
  localise("IDD_AUTO");
  setMinimumWidth(460);

  connect(at<QRadioButton>(kEveryFrame), &QRadioButton::toggled, this, &CAutoDlg::enable);
  connect(at<QCheckBox>(kLimit), &QCheckBox::toggled, this, &CAutoDlg::enable);
  enable();
}

void CAutoDlg::enable() {
  at(kInterval)->setEnabled(!capture_all());
  at(kTimes)->setEnabled(limit());
}

QString CAutoDlg::folder() const {
  return naming_->choices().folder;
}
bool CAutoDlg::capture_all() const {
  return at<QRadioButton>(kEveryFrame)->isChecked();
}
int CAutoDlg::interval() const {
  return at<QSpinBox>(kInterval)->value();
}
bool CAutoDlg::limit() const {
  return at<QCheckBox>(kLimit)->isChecked();
}
int CAutoDlg::times() const {
  return at<QSpinBox>(kTimes)->value();
}

void CAutoDlg::accept() {
  if (!naming_->check()) return;
  const NamingChoices chosen = naming_->choices();
  const platform::SettingsBatch batch;
  app().capture.autoSubdir = chosen.subdir;
  write_text("Auto", "Path", chosen.folder);
  write_setting("Auto", "Subdir", chosen.subdir);
  write_setting("Auto", "CaptureAll", capture_all());
  write_setting("Auto", "Slot", interval());
  write_setting("Auto", "Limit", limit());
  write_setting("Auto", "Times", times());
  naming_->set_shared_naming();
  QDialog::accept();
}
