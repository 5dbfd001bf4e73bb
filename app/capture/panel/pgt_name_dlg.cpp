#include "app/capture/panel/pgt_name_dlg.h"

#include <QLineEdit>
#include <QVBoxLayout>

#include "camera/parameter_group.h"

namespace panel {

CPgtnameDlg::CPgtnameDlg(QWidget* parent, const QString& name) : Named(parent), name_(add<QLineEdit>("name", name)) {
  auto* const rows = new QVBoxLayout(this);
  rows->setSizeConstraint(QLayout::SetFixedSize);
  name_->setMinimumWidth(280);
  rows->addWidget(name_);
  rows->addWidget(add_buttons());
  localise("IDD_PGTNAME");
  const auto enable = [this] { ok_button()->setEnabled(!this->name().isEmpty()); };
  connect(name_, &QLineEdit::textChanged, this, enable);
  enable();
}

QString CPgtnameDlg::name() const {
  return name_->text().trimmed().left(kPgtNameUnits);
}

}  // namespace panel
