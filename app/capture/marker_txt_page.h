// A page of settings where the user chooses the texts in a corner of the live picture: scale bar and magnification (not
// in astronomy mode), date, clarity factor.
#pragma once
#include "ui/page_sheet.h"

class QCheckBox;
class QComboBox;
namespace ui {
class CColorButton;
}

class CMarkerTxtPage : public ui::SheetPage {
 public:
  CMarkerTxtPage();
  bool apply() override;

 private:
  void enable();

  QComboBox *position_, *font_size_, *font_weight_, *background_, *date_;
  QCheckBox *scale_, *magnification_, *clarity_;
  ui::CColorButton *scale_colour_, *date_colour_, *clarity_colour_;
};
