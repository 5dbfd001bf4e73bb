// The preferences page for the folder and the names of "Quick Save".
#pragma once
#include "ui/page_sheet.h"

class NamingBlock;
class QCheckBox;

class CQuickSavePage : public ui::SheetPage {
 public:
  CQuickSavePage();
  bool leave() override;
  bool apply() override;

 private:
  NamingBlock* naming_;
  QCheckBox* rename_;
};
