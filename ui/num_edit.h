// Floating-point numbers within a range, and the up-down control beside them. Whole numbers are a QSpinBox.
#pragma once
#include <QLineEdit>
#include <cstdint>

namespace ui {

// Shows its number with as many decimals as any number it has shown needed, and takes back what the user types as soon
// as it is no number of the range.
class CNumEdit : public QLineEdit {
  Q_OBJECT
 public:
  explicit CNumEdit(QWidget* parent = nullptr);

  enum Code { Valid, OutOfRange, NotANumber, LoneSign };

  void ChangeBy(int steps);
  void SetStep(float step) { step_ = step; }
  void SetRange(float minimum, float maximum) { minimum_ = minimum, maximum_ = maximum; }
  Code ValidateText() const;
  bool SetValue(float value);  // false: outside the range, the text stays
  float GetValue() const;      // the minimum for a text that is not valid

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  QString GetFormat(float value);  // "%.2f"; a value with more decimals than before raises them for good

  uint8_t decimals_ = 0;
  float step_ = 1, minimum_, maximum_;
  bool dropping_ = false;  // the rest of a fast burst of keys
};

// Steps the number of its edit, whose parent it shares.
class CNumSpinCtrl : public QWidget {
  Q_OBJECT
 public:
  explicit CNumSpinCtrl(CNumEdit* edit);
  QSize sizeHint() const override;

 private:
  CNumEdit* const edit_;
};

}  // namespace ui
