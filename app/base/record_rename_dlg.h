// Asks for the name of a recording or saved image before it is written.
#pragma once
#include <QString>
#include <optional>

#include "ui/form.h"

class QLineEdit;

class CRecordRenameDlg : public ui::Dialog {
 public:
  CRecordRenameDlg(QWidget* parent, const QString& proposed);
  QString name() const;  // returns the name without blanks at its ends; the name is never empty after OK
  // Asks for a name and returns it without the extension, even if the user has typed that, too. Returns nothing if the
  // dialog was cancelled.
  static std::optional<QString> ask_name(QWidget* parent, const QString& proposed, const QString& extension);

 private:
  QLineEdit* edit_;
};
