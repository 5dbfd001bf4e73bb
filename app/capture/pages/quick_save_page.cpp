#include "app/capture/pages/quick_save_page.h"

#include <QCheckBox>
#include <QVBoxLayout>

#include "app/capture/naming_block.h"

CQuickSavePage::CQuickSavePage() {
  naming_ = new NamingBlock(image_naming(get_capture_folder(kQuickSaveFolder)), list_writable_formats(), this);
  rename_ = add<QCheckBox>("rename");
  rename_->setChecked(kQuickRename.read());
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
  const platform::SettingsBatch batch;
  kQuickSaveFolder.write(chosen.folder);
  kAutoSubdir.write(chosen.subdir);
  kQuickRename.write(rename_->isChecked());
  naming_->set_shared_naming();
  return true;
}
