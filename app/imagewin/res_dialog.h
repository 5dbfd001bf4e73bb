// "Resolution setting" sets the scale of an image, which the user types in any length unit or takes from a
// magnification.
#pragma once
#include "morvessa/morvessa.h"
#include "ui/form.h"

class QComboBox;
class QLineEdit;

class CResDlg : public ui::Dialog {
 public:
  // `proposed` is for a picture without a scale: the resolution in its file, which may have been meant for paper.
  CResDlg(QWidget* parent, double pixels_per_metre, const CaptureInfo& = {}, double proposed = 0);
  bool changed() const { return changed_; }
  // Returns pixels per metre, or 0 for none; without a change, returns the former value.
  double calibration() const { return calibration_; }
  void accept() override;

 private:
  double factor() const;  // returns the factor of the chosen unit
  void show_value();
  void edited();
  QComboBox *magnification_, *unit_;
  QLineEdit* value_;
  double calibration_, shown_;  // shown_ is the value of the field before the user types, in pixels per metre
  bool changed_ = false;
};
