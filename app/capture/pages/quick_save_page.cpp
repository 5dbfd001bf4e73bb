#include "app/capture/pages/quick_save_page.h"

#include <QCheckBox>
#include <QVBoxLayout>

#include "app/base/shell.h"
#include "app/capture/naming_block.h"
#include "app/imagewin/save_image.h"
#include "app/imagewin/scope_view.h"

CQuickSavePage::CQuickSavePage() {
  // The active picture is the next, unless it is saved.
  const CScopeView* const view = shell().active_view();
  const ImageToName image = view && view->modified() ? image_to_name(*view, view->info()) : ImageToName();
  naming_ = new NamingBlock(
      image_naming(get_capture_folder(kQuickSaveFolder)), list_writable_formats(),
      [image](const NamingChoices& by) { return next_image(by, image); }, this);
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
