// The list of the objects that a count has found. The dialog is modeless.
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

  // Shows the objects of the view's present picture, and clears the selection.
  void SetResults(std::vector<CountResult>, CountFit);
  void FillList();  // renews all texts, after a change of the unit, the decimals or the calibration
  std::vector<int> selected_objects() const;  // returns the numbers of the selected objects

 signals:
  void selection_changed();  // emitted when the user has selected other rows

 private:
  void count_results_to_excel();

  CScopeView& view_;
  CountResultTable* const table_;
  ui::RowList* const list_;
  QPushButton* const export_;
};
