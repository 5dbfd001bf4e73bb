// A number with an up-down control that keeps the typed text as it is, so that its owner can accept or refuse it. Qt's
// own boxes drop characters that they don't accept, and turn "1,5" into 15.
#pragma once
#include <QAbstractSpinBox>
#include <cstdint>
#include <optional>

namespace ui {

// A box for a number. All functions count units of the last decimal: with three decimals "1.5" is 1500.
class NumberBox : public QAbstractSpinBox {
  Q_OBJECT
 public:
  // The up and down buttons keep the number in this range. A typed number may lie outside.
  NumberBox(int64_t minimum, int64_t maximum, int decimals, QWidget* parent);
  NumberBox(int64_t minimum, int64_t maximum, QWidget* parent) : NumberBox(minimum, maximum, 0, parent) {}

  // Returns the number, in or out of range, with surplus decimals cut off; or nothing if the text is no number.
  std::optional<int64_t> number() const;
  bool empty() const { return text().trimmed().isEmpty(); }
  void set_number(int64_t);
  void set_empty();

  void stepBy(int steps) override;
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override { return sizeHint(); }

 signals:
  void edited();   // the user has changed the text in any way
  void entered();  // the user has entered a number: by a step, by Return, or by typing and leaving the control

 protected:
  StepEnabled stepEnabled() const override { return StepUpEnabled | StepDownEnabled; }

  const int64_t minimum_, maximum_;

 private:
  QString text_of(int64_t) const;

  const int decimals_;
  bool typed_ = false;  // whether the user has typed something that isn't entered yet
};

}  // namespace ui
