// Shows the mean of each channel in a part of the live picture. The dialog changes nothing in the camera; it is
// modeless and deletes itself.
#pragma once
#include <QRect>

#include "dovrin/dovrin.h"
#include "ui/form.h"

class CGreycalibrationDlg final : public ui::Dialog {
 public:
  CGreycalibrationDlg(const QRect& area, DovrinHandle, QWidget* parent);
  void set_area(const QRect& area) { area_ = area; }

 private:
  void measure();

  QRect area_;
  const DovrinHandle source_;
  QLabel *red_, *green_, *blue_;
};
