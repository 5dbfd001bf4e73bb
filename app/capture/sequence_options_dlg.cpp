#include "app/capture/sequence_options_dlg.h"

#include <QRadioButton>
#include <QVBoxLayout>

#include "app/base/setting_keys.h"
#include "app/capture/naming_block.h"

CSequenceOptionsDlg::CSequenceOptionsDlg(QWidget* parent, bool raw) : ui::Dialog(parent) {
  auto* const show = add<QRadioButton>("show");
  auto* const save = add<QRadioButton>("save");
  naming_ = NamingBlock::of_captures(raw, this);
  const bool saves = raw || app().capture.seqMode == SequenceMode::Save;
  (saves ? save : show)->setChecked(true);
  show->setEnabled(!raw);
  save->setEnabled(!raw);
  naming_->setEnabled(saves);

  auto* const rows = new QVBoxLayout(this);
  rows->addWidget(show);
  rows->addWidget(save);
  rows->addWidget(naming_);
  rows->addWidget(add_buttons());
  localise("IDD_SEQUENCEOPTIONS");

  // The choice holds at once, for this run; OK keeps it.
  connect(save, &QRadioButton::toggled, this, [this](bool on) {
    app().capture.seqMode = on ? SequenceMode::Save : SequenceMode::Show;
    naming_->setEnabled(on);
  });
}

void CSequenceOptionsDlg::accept() {
  if (!naming_->check()) return;
  const platform::SettingsBatch batch;
  kSequencesSaved.write(app().capture.seqMode == SequenceMode::Save);
  if (naming_->isEnabled()) naming_->set_capture_folder();
  QDialog::accept();
}
