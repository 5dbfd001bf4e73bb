// A whole number with an up-down control that keeps what was typed. A QSpinBox would silently go back to its former
// value: a recording would then run to a limit that the user believes to have changed.
#pragma once
#include <QAbstractSpinBox>

class CountEdit : public QAbstractSpinBox {
 public:
  CountEdit(int value, int first, int last, QWidget* parent = nullptr);

  int value() const;  // while it is disabled, or its text is no number of the range: the one that it began with
  // For OK and Apply: false, and the user has been told, when the text is no number of the range. A disabled one
  // passes.
  bool check(const char* own_message = nullptr);  // key

  void stepBy(int steps) override;
  QSize sizeHint() const override;

 protected:
  StepEnabled stepEnabled() const override { return StepUpEnabled | StepDownEnabled; }

 private:
  const int initial_, first_, last_;
};
