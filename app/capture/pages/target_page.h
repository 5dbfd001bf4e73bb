// The preferences page with the list of astronomical targets. The page edits a copy, which becomes the program's list
// with Apply.
#pragma once
#include "ui/page_sheet.h"

namespace ui {
class RowList;
}

class CTargetPage : public ui::SheetPage {
 public:
  CTargetPage();
  bool apply() override;

 private:
  void FillList(int selection);
  int selected() const;  // returns the selected row, or -1 unless exactly one row is selected
  void enable();
  void add_name();
  void move_name(int by);
  void import_list();
  void export_list();

  QStringList names_;
  ui::RowList* list_;
  QPushButton *remove_, *up_, *down_;
};
