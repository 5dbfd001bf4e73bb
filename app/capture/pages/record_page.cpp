#include "app/capture/pages/record_page.h"

#include <QCheckBox>
#include <QGridLayout>

#include "app/base/capture_names.h"
#include "app/capture/naming_block.h"
#include "ui/count_edit.h"

namespace {
const QStringList kContainers{"SER", "AVI"};  // by RecordContainer
}

CRecordPage::CRecordPage() {
  const CaptureSettings& c = app().capture;
  naming_ = new NamingBlock({.folder = get_capture_folder(kRecordFolder),
                             .subdir = c.recordSubdir,
                             .name_format = c.recordFormat,
                             .prefix = c.recordTitle,
                             .extension = kContainers.value(static_cast<int>(c.recordExt))},
                            kContainers, this);
  rename_ = add<QCheckBox>("rename");
  limit_time_ = add<QCheckBox>("limit_time");
  seconds_ = add<ui::CountEdit>("seconds", c.limitTime, kLimitTime.low, kLimitTime.high);
  limit_frames_ = add<QCheckBox>("limit_frames");
  frames_ = add<ui::CountEdit>("frames", c.limitFrame, kLimitFrame.low, kLimitFrame.high);
  rename_->setChecked(c.recordRename);
  limit_time_->setChecked(c.limitTimeOn);
  seconds_->setEnabled(c.limitTimeOn);
  limit_frames_->setChecked(c.limitFrameOn);
  frames_->setEnabled(c.limitFrameOn);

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
  CaptureSettings& c = app().capture;
  c.recordFolder = chosen.folder;
  c.recordSubdir = chosen.subdir;
  c.recordFormat = chosen.name_format;
  c.recordTitle = chosen.prefix;
  c.recordExt = static_cast<RecordContainer>(kContainers.indexOf(chosen.extension.toUpper()));
  c.recordRename = rename_->isChecked();
  c.limitTimeOn = limit_time_->isChecked();
  c.limitTime = seconds_->value();
  c.limitFrameOn = limit_frames_->isChecked();
  c.limitFrame = frames_->value();

  const platform::SettingsBatch batch;
  kRecordFolder.write(c.recordFolder);
  kRecordTitle.write(c.recordTitle);
  kRecordSubdir.write(c.recordSubdir);
  kRecordFormat.write(c.recordFormat);
  kRecordExt.write(c.recordExt);
  kRecordRename.write(c.recordRename);
  kLimitTimeOn.write(c.limitTimeOn);
  kLimitFrameOn.write(c.limitFrameOn);
  if (c.limitTimeOn) kLimitTime.write(c.limitTime);
  if (c.limitFrameOn) kLimitFrame.write(c.limitFrame);
  return true;
}
