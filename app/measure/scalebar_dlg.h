// The dialog for the length of a scale bar: in a length unit, or in pixels if there is no calibration.
#pragma once
#include "ui/form.h"

class QSpinBox;
class QComboBox;
class QLineEdit;

namespace measure {

// Returns the length in the current unit, without trailing zeros: "0.05", "12.5", "1". It is rounded to two decimals,
// or to three significant digits if it is below 1. Returns an empty text for the unit pixels.
QString format_unit_length(double metres);

class CScalebarlenDlg : public ui::Dialog {
 public:
  explicit CScalebarlenDlg(QWidget* parent, double metres = 0);
  double length() const { return length_; }  // returns the length in metres
  void accept() override;

 private:
  void update_ok();
  double length_;
  QLineEdit* const number_;
  QComboBox* const unit_;
};

class CScalebarpxdlg : public ui::Dialog {
 public:
  explicit CScalebarpxdlg(QWidget* parent, int pixels = 100);
  int pixels() const;
  void accept() override;

 private:
  QSpinBox* const pixels_;
};

}  // namespace measure
