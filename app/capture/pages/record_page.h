// The preferences page for recordings in astronomy mode: folder, names and limits.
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
