// The preferences page for batches: the number of recordings, and the pause between them.
#pragma once
#include "ui/page_sheet.h"

namespace ui {
class CountEdit;
}

class CBatchRecordDlg : public ui::SheetPage {
 public:
  CBatchRecordDlg();
  bool leave() override;
  bool apply() override;

 private:
  ui::CountEdit *number_, *interval_;
};
