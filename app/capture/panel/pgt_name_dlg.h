// Asks for the name of a parameter group.
#pragma once
#include "ui/form.h"

class QLineEdit;

namespace panel {

class CPgtnameDlg final : public ui::Dialog {
 public:
  CPgtnameDlg(QWidget* parent, const QString& name);
  // Returns the trimmed name, which is never longer than a record allows, and never empty after OK.
  QString name() const;

 private:
  QLineEdit* name_;
};

}  // namespace panel
