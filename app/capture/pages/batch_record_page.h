// How many recordings a batch makes, and how long it waits between them.
#pragma once
#include "ui/page_sheet.h"

class CountEdit;

class CBatchRecordDlg : public ui::SheetPage {
 public:
  CBatchRecordDlg();
  bool leave() override;
  bool apply() override;

 private:
  CountEdit *number_, *interval_;
};
