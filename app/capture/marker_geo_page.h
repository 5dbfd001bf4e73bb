// A page of settings where the user chooses the figure over the live picture: a cross, a rectangle, a circle, or two of
// them.
#pragma once
#include <array>

#include "dovrin/dovrin.h"
#include "ui/page_sheet.h"

class QCheckBox;
class QComboBox;
class QSpinBox;
namespace ui {
class CColorButton;
}

class CMarkerGeoPage : public ui::SheetPage {
 public:
  CMarkerGeoPage();
  bool apply() override;

 private:
  MarkerGeo::Type type() const;
  void lay_out();
  void show_field(QSpinBox*, bool shown);

  QComboBox* type_;
  QLabel* icon_;
  std::array<QSpinBox*, 4> sizes_;
  QSpinBox *x_, *y_, *rotation_;
  ui::CColorButton* colour_;
  QCheckBox* graduated_;
};
