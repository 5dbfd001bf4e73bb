#include "app/base/record_rename_dlg.h"

#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

CRecordRenameDlg::CRecordRenameDlg(QWidget* parent, const QString& proposed) : ui::Dialog(parent) {
  auto* rows = new QVBoxLayout(this);
  auto* edit = add<QLineEdit>(1412);
  edit->setMinimumWidth(320);
  rows->addWidget(edit);
  rows->addWidget(add_buttons());
  localise("IDD_QUICKSAVERENAME");
  connect(edit, &QLineEdit::textChanged, this, [this] { at(1)->setEnabled(!name().isEmpty()); });
  edit->setText(proposed);
  edit->selectAll();
}

QString CRecordRenameDlg::name() const {
  return at<QLineEdit>(1412)->text().trimmed();
}

std::optional<QString> CRecordRenameDlg::ask_name(QWidget* parent, const QString& proposed) {
  CRecordRenameDlg dialog(parent, proposed);
  if (dialog.exec() != QDialog::Accepted) return {};
  return dialog.name();
}
