// A floating-point number in a form.
#pragma once
#include <QHBoxLayout>

#include "ui/num_edit.h"

// The edit together with its up-down control.
inline QLayout* with_spin(ui::CNumEdit* edit, float minimum, float maximum, float step, float value) {
  edit->SetRange(minimum, maximum);
  edit->SetStep(step);
  edit->SetValue(value);
  auto* const both = new QHBoxLayout;
  both->setSpacing(0);
  both->addWidget(edit);
  both->addWidget(new ui::CNumSpinCtrl(edit));
  return both;
}
