#include "app/capture/pages/record_page.h"

#include <QCheckBox>
#include <QGridLayout>

#include "app/base/capture_names.h"
#include "app/capture/naming_block.h"
#include "ui/count_edit.h"

namespace {
const QStringList kContainers{"SER", "AVI"};  // file types in the order of RecordContainer
}

CRecordPage::CRecordPage() {
  naming_ = new NamingBlock({.folder = get_capture_folder(kRecordFolder),
                             .subdir = kRecordSubdir.read(),
                             .name_format = kRecordFormat.read(),
                             .prefix = kRecordTitle.read(),
                             .extension = kContainers.value(static_cast<int>(kRecordExt.read()))},
                            kContainers, this);
  rename_ = add<QCheckBox>("rename");
  limit_time_ = add<QCheckBox>("limit_time");
  seconds_ = add<ui::CountEdit>("seconds", kLimitTime.read(), kLimitTime.low, kLimitTime.high);
  limit_frames_ = add<QCheckBox>("limit_frames");
  frames_ = add<ui::CountEdit>("frames", kLimitFrame.read(), kLimitFrame.low, kLimitFrame.high);
  rename_->setChecked(kRecordRename.read());
  limit_time_->setChecked(kLimitTimeOn.read());
  seconds_->setEnabled(kLimitTimeOn.read());
  limit_frames_->setChecked(kLimitFrameOn.read());
  frames_->setEnabled(kLimitFrameOn.read());

  auto* const rows = new QGridLayout(this);
  rows->addWidget(naming_, 0, 0, 1, 3);
  rows->addWidget(rename_, 1, 0, 1, 3);
  rows->addWidget(limit_time_, 2, 0);
  rows->addWidget(seconds_, 2, 1);
  rows->addWidget(limit_frames_, 3, 0);
  rows->addWidget(frames_, 3, 1);
  rows->setColumnStretch(2, 1);
  localise("IDD_RECORD");

  connect(limit_time_, &QCheckBox::toggled, seconds_, &QWidget::setEnabled);
  connect(limit_frames_, &QCheckBox::toggled, frames_, &QWidget::setEnabled);
}

bool CRecordPage::leave() {
  return naming_->check() && seconds_->check() && frames_->check();
}

bool CRecordPage::apply() {
  const NamingChoices chosen = naming_->choices();
  const platform::SettingsBatch batch;
  kRecordFolder.write(chosen.folder);
  kRecordTitle.write(chosen.prefix);
  kRecordSubdir.write(chosen.subdir);
  kRecordFormat.write(chosen.name_format);
  kRecordExt.write(RecordContainer{static_cast<int>(kContainers.indexOf(chosen.extension.toUpper()))});
  kRecordRename.write(rename_->isChecked());
  kLimitTimeOn.write(limit_time_->isChecked());
  kLimitFrameOn.write(limit_frames_->isChecked());
  kLimitTime.write(seconds_->value());
  kLimitFrame.write(frames_->value());
  return true;
}
