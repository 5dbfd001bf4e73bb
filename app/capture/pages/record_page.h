// Where recordings go in astronomy mode, what they are called and when they end.
#pragma once
#include "ui/page_sheet.h"

namespace ui {
class CountEdit;
}
class NamingBlock;
class QCheckBox;

class CRecordPage : public ui::SheetPage {
 public:
  CRecordPage();
  bool leave() override;
  bool apply() override;

 private:
  NamingBlock* naming_;
  QCheckBox *rename_, *limit_time_, *limit_frames_;
  ui::CountEdit *seconds_, *frames_;
};
