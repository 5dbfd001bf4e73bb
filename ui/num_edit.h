// Floating-point numbers within a range, and the up-down control beside them. Whole numbers are a QSpinBox.
#pragma once
#include <QLineEdit>
#include <QPointer>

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
  Code Validate(const QString& text);
  Code ValidateText() { return Validate(text()); }
  bool SetValue(float value);      // false: outside the range, the text stays
  float GetValue();                // the minimum for a text that is not valid
  QString GetFormat(float value);  // "%.2f"; a value with more decimals than before raises them for good

 signals:
  void value_typed();  // the user typed a valid number

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  uint8_t decimals_ = 0;
  float step_ = 1, minimum_, maximum_;
  bool dropping_ = false;  // the rest of a fast burst of keys
};

// Steps the number of its buddy. Without a buddy, or with one that is no CNumEdit, it does nothing.
class CNumSpinCtrl : public QWidget {
  Q_OBJECT
 public:
  explicit CNumSpinCtrl(QWidget* parent = nullptr);

  void SetStep(float step);
  void AttachEdit(QWidget* edit);  // null removes it; a CNumEdit starts with 0
  void SetRange(float minimum, float maximum);
  bool SetValue(float value);

  void spin(int steps);  // what a click does
  QSize sizeHint() const override;

 signals:
  void stepped();  // the user changed the number

 private:
  CNumEdit* buddy() const;
  QPointer<QWidget> edit_;
};

}  // namespace ui
