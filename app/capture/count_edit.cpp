#include "app/capture/count_edit.h"

#include <QLineEdit>
#include <algorithm>

#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/form.h"

CountEdit::CountEdit(int value, int first, int last, QWidget* parent)
    : QAbstractSpinBox(parent), initial_(value), first_(first), last_(last) {
  lineEdit()->setText(QString::number(value));
  setAccelerated(true);
}

int CountEdit::value() const {
  const auto typed = ui::read_int(lineEdit());
  return isEnabled() && typed && *typed >= first_ && *typed <= last_ ? *typed : initial_;
}

bool CountEdit::check(const char* own_message) {
  const auto typed = ui::read_int(lineEdit());
  if (!isEnabled() || typed == value()) return true;
  setFocus();
  selectAll();
  const QString range = format_text(lintavo_string("ids_int_minmax"), first_, last_);
  ui::ask(this,
          own_message ? lintavo_string(own_message)
          : typed     ? lintavo_string("ids_outofrange") + '\n' + range
                      : lintavo_string("ids_util_integer"),
          ui::Ask::Information);
  return false;
}

void CountEdit::stepBy(int steps) {
  const int64_t now = ui::read_int(lineEdit()).value_or(initial_);
  lineEdit()->setText(QString::number(std::clamp<int64_t>(now + steps, first_, last_)));
  selectAll();
}

QSize CountEdit::sizeHint() const {
  return QAbstractSpinBox::sizeHint() + QSize(fontMetrics().horizontalAdvance("0000000"), 0);
}
