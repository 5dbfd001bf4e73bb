// A floating-point number in a form.
#pragma once
#include <QHBoxLayout>

#include "ui/num_edit.h"

// The edit together with its up-down control.
inline QLayout* with_spin(ui::CNumEdit* edit, float minimum, float maximum, float step, float value) {
  auto* const spin = new ui::CNumSpinCtrl(edit->parentWidget());
  spin->AttachEdit(edit);
  spin->SetRange(minimum, maximum);
  spin->SetStep(step);
  spin->SetValue(value);
  auto* const both = new QHBoxLayout;
  both->setSpacing(0);
  both->addWidget(edit);
  both->addWidget(spin);
  return both;
}
