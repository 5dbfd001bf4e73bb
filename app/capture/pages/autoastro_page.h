// The preferences page for time-lapses in astronomy mode, which start without a dialog.
#pragma once
#include "ui/page_sheet.h"

class NamingBlock;
class TimeLapseBlock;

class CAutoastroPage : public ui::SheetPage {
 public:
  CAutoastroPage();
  bool leave() override;
  bool apply() override;

 private:
  NamingBlock* naming_;
  TimeLapseBlock* timing_;
};
