// The preferences page where the user chooses what is drawn into snaps: markers, measurements, grid.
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
