// "Auto Range": what Auto Level and Auto Contrast cut off at the dark and at the bright end.
#pragma once
#include "ui/form.h"

class CAutoClippingDlg : public ui::Dialog {
 public:
  explicit CAutoClippingDlg(QWidget* parent);
  void accept() override;
};
