// Time-lapse in astronomy mode, which starts without a dialog.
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
