// Where "Quick Save" puts images and what it calls them.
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
