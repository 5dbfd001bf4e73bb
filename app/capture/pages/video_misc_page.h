// The preferences page that chooses which overlays are copied into snaps.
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
