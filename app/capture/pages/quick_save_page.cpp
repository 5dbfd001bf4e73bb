#include "app/capture/pages/quick_save_page.h"

#include <QCheckBox>
#include <QVBoxLayout>

#include "app/base/capture_names.h"
#include "app/capture/naming_block.h"

CQuickSavePage::CQuickSavePage() {
  const CaptureSettings& c = app().capture;
  naming_ = new NamingBlock({.folder = get_capture_folder(kQuickSaveFolder),
                             .subdir = c.autoSubdir,
                             .name_format = c.nameFormat,
                             .prefix = c.prefix,
                             .extension = c.extension},
                            list_writable_formats(), this);
  rename_ = add<QCheckBox>("rename");
  rename_->setChecked(c.quickRename);
  auto* const about = add<QLabel>("about");
  about->setWordWrap(true);
  auto* const rows = new QVBoxLayout(this);
  rows->addWidget(naming_);
  rows->addWidget(rename_);
  rows->addSpacing(8);
  rows->addWidget(about);
  localise("IDD_BATCHSAVE");
}

bool CQuickSavePage::leave() {
  return naming_->check();
}

bool CQuickSavePage::apply() {
  const NamingChoices chosen = naming_->choices();
  CaptureSettings& c = app().capture;
  const platform::SettingsBatch batch;
  c.autoSubdir = chosen.subdir;
  c.quickRename = rename_->isChecked();
  kQuickSaveFolder.write(chosen.folder);
  kAutoSubdir.write(chosen.subdir);
  kQuickRename.write(c.quickRename);
  naming_->set_shared_naming();
  return true;
}
