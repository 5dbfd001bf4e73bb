// A whole number in a dialog, which is checked when the dialog is confirmed. A QSpinBox would silently go back to its
// former value: a recording would then run to a limit that the user believes to have changed.
#pragma once
#include "app/capture/number_box.h"

class CountEdit final : public NumberBox {
 public:
  CountEdit(int value, int first, int last, QWidget* parent = nullptr);

  int value() const;  // while it is disabled, or its text is no number of the range: the one that it began with
  // For OK and Apply: false, and the user has been told, when the text is no number of the range. A disabled one
  // passes.
  bool check(const char* own_message = nullptr);  // key

 private:
  const int initial_;
};
