// The dialog "Auto Range" sets which share of the pixels Auto Level and Auto Contrast cut off at the dark and at the
// bright end.
#pragma once
#include <utility>
#include <vector>

#include "app/base/setting.h"
#include "ui/form.h"

namespace ui {
class NumberBox;
}

class CAutoClippingDlg : public ui::Dialog {
 public:
  explicit CAutoClippingDlg(QWidget* parent);
  void accept() override;

 private:
  std::vector<std::pair<ui::NumberBox*, const Setting<int>*>> boxes_;
};
