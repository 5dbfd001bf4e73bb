#include "ui/count_edit.h"

#include "lintavo/lintavo.h"
#include "ui/ask.h"

namespace ui {

CountEdit::CountEdit(int value, int first, int last, QWidget* parent) : NumberBox(first, last, parent), passed_(value) {
  set_number(value);
  setAlignment(Qt::AlignLeft);
  setMinimumWidth(fontMetrics().horizontalAdvance("00000000000"));
  setAccelerated(true);
}

int CountEdit::value() const {
  const auto typed = number();
  return isEnabled() && typed && *typed >= minimum_ && *typed <= maximum_ ? static_cast<int>(*typed) : passed_;
}

bool CountEdit::check(const char* own_message) {
  const auto typed = number();
  if (!isEnabled() || typed == value()) {
    passed_ = value();
    return true;
  }
  setFocus();
  selectAll();
  const QString range = format_text(lintavo_string("ids_int_minmax"), minimum_, maximum_);
  ask(this,
      own_message ? lintavo_string(own_message)
      : typed     ? lintavo_string("ids_outofrange") + '\n' + range
                  : lintavo_string("ids_util_integer"),
      Ask::Information);
  return false;
}

}  // namespace ui
