#include "ui/num_edit.h"

#include <QKeyEvent>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "lintavo/lintavo.h"
#include "platform/text.h"

namespace ui {

CNumEdit::CNumEdit(QWidget* parent) : QLineEdit(parent), minimum_(-FLT_MAX), maximum_(FLT_MAX) {}

void CNumEdit::ChangeBy(int steps) {
  const double wanted = double{GetValue()} + double{step_} * steps;
  SetValue(static_cast<float>(std::clamp(wanted, double{minimum_}, double{maximum_})));
}

CNumEdit::Code CNumEdit::Validate(const QString& text) {
  if (text == "+" || text == "-") return LoneSign;
  const auto number = platform::parse_number(text.toStdString());
  if (!number) return NotANumber;
  const auto value = static_cast<float>(*number);
  return value > maximum_ || value < minimum_ ? OutOfRange : Valid;
}

bool CNumEdit::SetValue(float value) {
  if (!(value >= minimum_ && value <= maximum_)) return false;
  setText(format_text(GetFormat(value), value));
  return true;
}

float CNumEdit::GetValue() {
  if (ValidateText() != Valid) return minimum_;
  return static_cast<float>(platform::parse_number(text().toStdString()).value_or(minimum_));
}

QString CNumEdit::GetFormat(float value) {
  // Six digits: 0.1f needs one decimal, not the nine of its exact value.
  const QString shortest = QString::number(double{value}, 'G', 6);
  const qsizetype point = shortest.indexOf('.');
  if (point >= 0 && !shortest.contains('E'))
    decimals_ = static_cast<uint8_t>(std::max<qsizetype>(decimals_, shortest.size() - point - 1));
  return QStringLiteral("%.%1f").arg(decimals_);
}

void CNumEdit::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Up || event->key() == Qt::Key_Down) {
    ChangeBy(event->key() == Qt::Key_Up ? 1 : -1);
    emit value_typed();
    return;
  }
  const bool erases = event->key() == Qt::Key_Backspace || event->key() == Qt::Key_Delete;
  const bool types = !event->text().isEmpty() && event->text()[0].isPrint() &&
                     !(event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
  if (isReadOnly() || (!erases && !types)) return QLineEdit::keyPressEvent(event);
  if (dropping_ || event->text() == " ") return;
  const float old = GetValue();
  QLineEdit::keyPressEvent(event);
  const Code code = ValidateText();
  if (code == Valid) {
    GetFormat(GetValue());
    emit value_typed();
  } else if (code != LoneSign) {
    SetValue(old);
    selectAll();
    // Keys that wait already would replace the selection; the timer comes behind them.
    dropping_ = true;
    QTimer::singleShot(0, this, [this] { dropping_ = false; });
  }
}

CNumSpinCtrl::CNumSpinCtrl(QWidget* parent) : QWidget(parent) {
  auto* const column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  for (const int step : {1, -1}) {
    auto* const button = new QToolButton(this);
    button->setObjectName(step > 0 ? "up" : "down");
    button->setArrowType(step > 0 ? Qt::UpArrow : Qt::DownArrow);
    button->setAutoRepeat(true);
    button->setFocusPolicy(Qt::NoFocus);
    button->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
    column->addWidget(button);
    connect(button, &QToolButton::clicked, this, [this, step] { spin(step); });
  }
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

CNumEdit* CNumSpinCtrl::buddy() const {
  return qobject_cast<CNumEdit*>(edit_);
}

void CNumSpinCtrl::SetStep(float step) {
  if (CNumEdit* const edit = buddy()) edit->SetStep(step);
}

void CNumSpinCtrl::AttachEdit(QWidget* edit) {
  edit_ = edit;
  if (CNumEdit* const number = buddy()) number->SetValue(0);
  updateGeometry();
}

void CNumSpinCtrl::SetRange(float minimum, float maximum) {
  if (CNumEdit* const edit = buddy()) edit->SetRange(minimum, maximum);
}

bool CNumSpinCtrl::SetValue(float value) {
  return buddy() && buddy()->SetValue(value);
}

void CNumSpinCtrl::spin(int steps) {
  if (CNumEdit* const edit = buddy()) {
    edit->ChangeBy(steps);
    emit stepped();
  }
}

QSize CNumSpinCtrl::sizeHint() const {
  return {18, edit_ ? edit_->sizeHint().height() : 24};
}

}  // namespace ui
