#include "app/base/record_rename_dlg.h"

#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

#include "ui/modal.h"

CRecordRenameDlg::CRecordRenameDlg(QWidget* parent, const QString& proposed) : ui::Dialog(parent) {
  auto* rows = new QVBoxLayout(this);
  edit_ = add<QLineEdit>("name");
  edit_->setMinimumWidth(320);
  rows->addWidget(edit_);
  rows->addWidget(add_buttons());
  localise("IDD_QUICKSAVERENAME");
  connect(edit_, &QLineEdit::textChanged, this, [this] { ok_button()->setEnabled(!name().isEmpty()); });
  edit_->setText(proposed);
}

QString CRecordRenameDlg::name() const {
  return edit_->text().trimmed();
}

std::optional<QString> CRecordRenameDlg::ask_name(QWidget* parent, const QString& proposed, const QString& extension) {
  ui::Modal<CRecordRenameDlg> dialog(parent, proposed);
  if (dialog.run() != QDialog::Accepted) return {};
  const QString name = dialog->name(), type = '.' + extension;  // the user may have typed the extension, too
  return name.size() > type.size() && name.endsWith(type, Qt::CaseInsensitive) ? name.chopped(type.size()) : name;
}
