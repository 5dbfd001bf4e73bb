// Renames, removes and orders parameter groups, and saves them in ".pgt" files. The dialog works on a copy of the
// groups.
#pragma once
#include <string>
#include <vector>

#include "camera/parameter_group_file.h"
#include "ui/form.h"

namespace ui {
class RowList;
}

namespace panel {

class CPgtManagementDlg final : public ui::Dialog {
 public:
  CPgtManagementDlg(QWidget* parent, std::u16string product, std::vector<PgtRecord>);
  const std::vector<PgtRecord>& records() const { return records_; }

 private:
  int selected() const;  // returns the selected row, or -1 if there is none
  void fill(int selected);
  void enable();
  void rename();
  void remove();
  void shift(int by);
  void import_file();
  void export_file();

  const std::u16string product_;
  std::vector<PgtRecord> records_;
  ui::RowList* list_;
  QPushButton *rename_, *remove_, *up_, *down_;
};

QString name_of(const PgtRecord&);
// Tells the user about a PgtError. A `result` of 0 or more is no error, and then no message appears.
void tell_pgt_error(QWidget* parent, int result);

}  // namespace panel
