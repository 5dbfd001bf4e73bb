// The page on which the user chooses the current length unit, and adds and deletes units.
#pragma once
#include "app/base/units.h"
#include "ui/page_sheet.h"

class QLineEdit;

namespace ui {
class RowList;
}

namespace measure {

class CUnitPage final : public ui::SheetPage {
 public:
  CUnitPage();
  void init() override;
  bool apply() override;

 private:
  void fill();
  void add_unit();
  void delete_unit();
  bool own(int row) const;  // returns whether the user has added this unit
  UnitTable units_;
  int current_ = 0;
  ui::RowList* const list_;
  QPushButton* const add_;
  QPushButton* const delete_;
};

class CAddunitDlg final : public ui::Dialog {
 public:
  CAddunitDlg(QWidget* parent, const UnitTable& others);
  UnitRecord unit() const;
  void accept() override;  // closes the dialog, or tells the user what is wrong with the entries

 private:
  struct Problem {
    const char* key;
    QLineEdit* control;
  };
  std::optional<Problem> check(bool others_too) const;
  const UnitTable others_;
  QLineEdit* const name_;
  QLineEdit* const scale_;
  QLineEdit* const symbol_;
};

}  // namespace measure
