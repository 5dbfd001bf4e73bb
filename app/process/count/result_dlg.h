// The modeless list of a count's objects.
#pragma once
#include <vector>

#include "app/process/count/result_table.h"
#include "ui/form.h"

class CScopeView;
namespace ui {
class RowList;
}

class CCountResultDlg final : public ui::Dialog {
  Q_OBJECT
 public:
  explicit CCountResultDlg(CScopeView&);

  void SetResults(std::vector<CountResult>, CountFit);  // of the view's picture; ends the selection
  void FillList();                                      // with the unit, decimals and calibration as they are now
  std::vector<int> selected_objects() const;            // their numbers

 signals:
  void selection_changed();  // by the user

 private:
  void count_results_to_excel();

  CScopeView& view_;
  CountResultTable* const table_;
  ui::RowList* const list_;
  QPushButton* const export_;
};
