// A whole number in a dialog, which is checked when the dialog is confirmed.
#pragma once
#include "ui/number_box.h"

namespace ui {

class CountEdit final : public NumberBox {
 public:
  CountEdit(int value, int first, int last, QWidget* parent = nullptr);

  // While it is disabled, or its text is no number of the range: the one that last passed, else the first.
  int value() const;
  // For OK and Apply: false, and the user has been told, when the text is no number of the range. A disabled one
  // passes.
  bool check(const char* own_message = nullptr);  // key

 private:
  int passed_;
};

}  // namespace ui
