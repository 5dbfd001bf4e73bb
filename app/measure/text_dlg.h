// The dialog for the text of a text shape.
#pragma once
#include "ui/form.h"

class QPlainTextEdit;

namespace measure {

constexpr int kTextLimit = 8191;  // the most characters that can be stored of a text; a line break counts as two

class CTextDlg : public ui::Dialog {
 public:
  CTextDlg(QWidget* parent, const QString& text);
  QString text() const;

 private:
  QPlainTextEdit* const text_;
};

}  // namespace measure
