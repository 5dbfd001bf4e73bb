// The dialog with the list of magnifications: the user can reorder, delete, import and export them.
#pragma once
#include "app/base/magn.h"
#include "ui/form.h"

namespace ui {
class RowList;
}

namespace measure {

class CMagDlg final : public ui::Dialog {
 public:
  CMagDlg(QWidget* parent, std::vector<MagnEntry> entries);
  const std::vector<MagnEntry>& entries() const { return entries_; }

 private:
  void FillList(int chosen = -1);
  void UpdateButtons();
  void SwapEntries(int by);
  void remove();
  void clear();
  void import_file();
  void export_file();
  std::vector<MagnEntry> entries_;
  ui::RowList* const list_;
  QPushButton* const up_;
  QPushButton* const down_;
  QPushButton* const delete_;
  QPushButton* const clear_;
  QPushButton* const import_;
  QPushButton* const export_;
};

void edit_magnifications(QWidget* parent);

}  // namespace measure
