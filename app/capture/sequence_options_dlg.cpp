#include "app/capture/sequence_options_dlg.h"

#include <QRadioButton>
#include <QVBoxLayout>

#include "app/base/setting_keys.h"
#include "app/capture/naming_block.h"

CSequenceOptionsDlg::CSequenceOptionsDlg(QWidget* parent, bool raw) : ui::Dialog(parent) {
  auto* const show = add<QRadioButton>("show");
  save_ = add<QRadioButton>("save");
  naming_ = NamingBlock::of_captures(raw, this);
  const bool saves = raw || kSequencesSaved.read();
  (saves ? save_ : show)->setChecked(true);
  show->setEnabled(!raw);
  save_->setEnabled(!raw);
  naming_->setEnabled(saves);

  auto* const rows = new QVBoxLayout(this);
  rows->addWidget(show);
  rows->addWidget(save_);
  rows->addWidget(naming_);
  rows->addWidget(add_buttons());
  localise("IDD_SEQUENCEOPTIONS");

  connect(save_, &QRadioButton::toggled, naming_, &QWidget::setEnabled);
}

void CSequenceOptionsDlg::accept() {
  if (!naming_->check()) return;
  const platform::SettingsBatch batch;
  if (save_->isEnabled()) kSequencesSaved.write(save_->isChecked());
  if (save_->isChecked()) naming_->set_capture_folder();
  QDialog::accept();
}
