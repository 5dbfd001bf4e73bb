#include "app/capture/panel/parameters_group.h"

#include <QComboBox>
#include <QGridLayout>

#include "app/capture/panel/camera_pane.h"
#include "app/capture/panel/pgt_management_dlg.h"
#include "app/capture/panel/pgt_name_dlg.h"
#include "app/capture/panel/trigger_group.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/modal.h"
#include "ui/wait_cursor.h"

namespace panel {
namespace {

void tell_lost(QWidget* parent) {  // tells the user that the camera was lost while a dialog was open
  ui::ask(parent, lintavo_string("ids_pgt_msg_lost"));
}

}  // namespace

CCameraPgtDlg::CCameraPgtDlg() {
  auto* const grid = new QGridLayout(this);
  names_ = add<QComboBox>("groups");
  // The list has a fixed width, since long names would widen the pane.
  names_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
  grid->addWidget(names_, 0, 0, 1, 2);
  grid->addWidget(load_ = add<QPushButton>("load"), 1, 0);
  grid->addWidget(save_ = add<QPushButton>("save"), 1, 1);
  grid->addWidget(overwrite_ = add<QPushButton>("overwrite"), 2, 0);
  grid->addWidget(manage_ = add<QPushButton>("management"), 2, 1);
  localise("IDD_CAMERAPGT");
  setToolTip(lintavo_string("ids_pgt_without"));
  connect(load_, &QPushButton::clicked, this, &CCameraPgtDlg::load);
  connect(save_, &QPushButton::clicked, this, &CCameraPgtDlg::save);
  connect(manage_, &QPushButton::clicked, this, &CCameraPgtDlg::manage);
  connect(overwrite_, &QPushButton::clicked, this, &CCameraPgtDlg::overwrite);
}

IZentrixPgt* CCameraPgtDlg::groups() const {
  return camera_face<IZentrixPgt>(native_camera(), kIidZentrixPgt);
}

std::vector<PgtRecord> CCameraPgtDlg::records() const {
  std::vector<PgtRecord> all;
  for (int i = 0; groups() && i < groups()->get_Count(); ++i)
    groups()->get_Record(static_cast<uint32_t>(i), &all.emplace_back(pgt_no_record()));
  return all;
}

std::u16string CCameraPgtDlg::product() const {
  char16_t name[kPgtProductUnits + 1] = {};
  if (groups()) groups()->get_ProductName(name);
  return name;
}

void CCameraPgtDlg::fill(int selected) {
  names_->clear();
  for (const PgtRecord& record : records()) names_->addItem(name_of(record));
  if (selected > 0 && selected < names_->count()) names_->setCurrentIndex(selected);
  enable();
}

// Enables the buttons that can be used now. Loading a parameter group can change the depth and the rotation of the
// frames, so the button for it is disabled while frames are being saved or awaited.
void CCameraPgtDlg::enable() {
  for (QWidget* const control : std::initializer_list<QWidget*>{names_, save_, manage_}) control->setEnabled(groups());
  load_->setEnabled(names_->count() > 0 && !(camera_busy() & kDepthIsFixed));
  overwrite_->setEnabled(names_->count() > 0);
}

void CCameraPgtDlg::save() {
  ui::Modal<CPgtnameDlg> dialog(this, QString());
  if (dialog.run() != QDialog::Accepted) return;
  if (!groups()) return tell_lost(this);
  if (CCameraTriggerDlg* const trigger = pane->trigger_group()) trigger->put_gain();
  const int result = groups()->AddRecord(dialog->name().toStdU16String().c_str());
  fill(names_->currentIndex());
  tell_pgt_error(this, result);
}

void CCameraPgtDlg::overwrite() {
  if (!groups()) return;
  if (CCameraTriggerDlg* const trigger = pane->trigger_group()) trigger->put_gain();
  tell_pgt_error(this, groups()->OverwriteRecord(static_cast<uint32_t>(names_->currentIndex())));
}

void CCameraPgtDlg::load() {
  if (!groups()) return;
  int result;
  {
    const ui::WaitCursor wait;
    result = groups()->ApplyRecord(static_cast<uint32_t>(names_->currentIndex()));
    if (result >= 0) pane->ReadBack();
  }
  tell_pgt_error(this, result);
}

void CCameraPgtDlg::manage() {
  const std::u16string model = product();
  ui::Modal<CPgtManagementDlg> dialog(this, model, records());
  if (dialog.run() != QDialog::Accepted) return;
  const std::vector<PgtRecord>& all = dialog->records();
  if (!groups() || product() != model) return tell_lost(this);
  const int result = groups()->ReplaceAll(all.data(), static_cast<uint32_t>(all.size()));
  fill(0);
  tell_pgt_error(this, result);
}

}  // namespace panel
