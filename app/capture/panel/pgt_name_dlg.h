// Asks for the name of a parameter group.
#pragma once
#include "ui/form.h"

class QLineEdit;

namespace panel {

class CPgtnameDlg final : public ui::Dialog {
 public:
  CPgtnameDlg(QWidget* parent, const QString& name);
  QString name() const;  // trimmed, and no longer than a record holds; never empty after OK

 private:
  QLineEdit* name_;
};

}  // namespace panel
