#include "ui/number_box.h"

#include <QLineEdit>
#include <QStyleOptionSpinBox>
#include <algorithm>
#include <cmath>
#include <utility>

#include "ui/form.h"

namespace ui {

NumberBox::NumberBox(int64_t minimum, int64_t maximum, int decimals, QWidget* parent)
    : QAbstractSpinBox(parent), minimum_(minimum), maximum_(maximum), decimals_(decimals) {
  setAlignment(Qt::AlignRight);
  connect(lineEdit(), &QLineEdit::textEdited, this, [this] {
    typed_ = true;
    emit edited();
  });
  connect(this, &QAbstractSpinBox::editingFinished, this, [this] {
    if (std::exchange(typed_, false)) emit entered();
  });
}

std::optional<int64_t> NumberBox::number() const {
  if (decimals_ == 0) return read_int(lineEdit());
  const auto typed = read_float(lineEdit());
  if (!typed) return {};
  // A typed 1.001 is a little less than that in binary, so a tiny amount is added before the decimals are cut off.
  const double units = *typed * std::pow(10.0, decimals_);
  return static_cast<int64_t>(std::clamp(units + std::copysign(0.00001, units), -1e15, 1e15));
}

QString NumberBox::text_of(int64_t number) const {
  return QString::number(static_cast<double>(number) / std::pow(10.0, decimals_), 'f', decimals_);
}
void NumberBox::set_number(int64_t number) {
  typed_ = false;
  if (text() != text_of(number)) lineEdit()->setText(text_of(number));
}
void NumberBox::set_empty() {
  lineEdit()->setText({});
}

void NumberBox::stepBy(int steps) {
  set_number(std::clamp(number().value_or(0) + steps, minimum_, maximum_));
  emit edited();
  emit entered();
}

QSize NumberBox::sizeHint() const {
  ensurePolished();
  const QString widest(std::max<qsizetype>(2, text_of(maximum_).size()), u'0');
  QStyleOptionSpinBox option;
  initStyleOption(&option);
  const QSize content(fontMetrics().horizontalAdvance(widest) + 6, lineEdit()->sizeHint().height());
  return style()->sizeFromContents(QStyle::CT_SpinBox, &option, content, this);
}

}  // namespace ui
