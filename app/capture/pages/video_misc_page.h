// What a snap takes along of all that is drawn over the live picture.
#pragma once
#include "ui/page_sheet.h"

class QCheckBox;

class CVideoMsicPage : public ui::SheetPage {
 public:
  CVideoMsicPage();
  bool apply() override;

 private:
  QCheckBox *markers_, *measurements_, *grid_;
};
