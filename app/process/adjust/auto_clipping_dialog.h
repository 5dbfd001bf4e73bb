// "Auto Range": what Auto Level and Auto Contrast cut off at the dark and at the bright end.
#pragma once
#include <utility>
#include <vector>

#include "ui/form.h"
#include "ui/num_edit.h"

class CAutoClippingDlg : public ui::Dialog {
 public:
  explicit CAutoClippingDlg(QWidget* parent);
  void accept() override;

 private:
  std::vector<std::pair<ui::CNumEdit*, const char*>> edits_;  // with their settings
};
