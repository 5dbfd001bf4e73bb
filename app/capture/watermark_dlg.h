// The dialog for the watermark, a picture that is blended into the live picture of a source. If no file is chosen, OK
// removes the watermark.
#pragma once
#include "dovrin/dovrin.h"
#include "ui/form.h"

namespace ui {
class CountEdit;
}
class QLineEdit;

class CWatermarkDlg : public ui::Dialog {
 public:
  CWatermarkDlg(QWidget* parent, DovrinHandle);
  void accept() override;

 private:
  // The source that last got a watermark, and the watermark's file.
  static inline std::pair<DovrinHandle, QString> in_use_;

  const DovrinHandle handle_;
  QLineEdit* file_;
  ui::CountEdit* transparency_;
};
