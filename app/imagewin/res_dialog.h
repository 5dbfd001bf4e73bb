// "Resolution setting" sets the scale of an image. The user types the scale in any length unit, or takes it from a
// magnification.
#pragma once
#include "morvessa/morvessa.h"
#include "ui/form.h"

class QComboBox;
class QLineEdit;

class CResDlg : public ui::Dialog {
 public:
  // `proposed` is for a picture that has no scale yet: the resolution that its file states. The dialog only proposes
  // this value, since it may have been meant for printing.
  CResDlg(QWidget* parent, double pixels_per_metre, const CaptureInfo& = {}, double proposed = 0);
  bool changed() const { return changed_; }
  // Returns the scale in pixels per metre, or 0 if the image has none. If the user has changed nothing, this is the
  // former scale.
  double calibration() const { return calibration_; }
  void accept() override;

 private:
  double factor() const;  // returns how many of the chosen unit make a metre
  void show_value();
  void edited();
  QComboBox *magnification_, *unit_;
  QLineEdit* value_;
  // In pixels per metre: the result, and the value that the field shows until the user types another.
  double calibration_, shown_;
  bool changed_ = false;
};
