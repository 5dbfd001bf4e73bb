#include "app/process/count/result_dlg.h"

#include <QBoxLayout>
#include <QHeaderView>
#include <QSignalBlocker>

#include "app/imagewin/scope_view.h"
#include "app/process/count/count_setup.h"
#include "lintavo/lintavo.h"
#include "ui/row_list.h"

CCountResultDlg::CCountResultDlg(CScopeView& view)
    : Named(&view),
      view_(view),
      table_(new CountResultTable(this)),
      list_(add<ui::RowList>("list")),
      export_(add<QPushButton>("export")) {
  auto* const column = new QVBoxLayout(this);
  column->addWidget(list_);
  auto* const buttons = new QHBoxLayout;
  buttons->addWidget(export_);
  QDialogButtonBox* const close = add_buttons(QDialogButtonBox::Close);
  buttons->addWidget(close, 1);
  column->addLayout(buttons);
  localise("IDD_COUNT_RESULT");
  export_->setAutoDefault(false);
  close->button(QDialogButtonBox::Close)->setDefault(true);
  resize(560, 400);

  list_->setModel(table_);
  QHeaderView* const header = list_->header();
  header->setSectionsClickable(true);
  header->setSectionsMovable(false);
  header->setSortIndicator(-1, Qt::AscendingOrder);
  header->setSortIndicatorShown(true);
  connect(header, &QHeaderView::sectionClicked, this, [this, header](int section) {
    const bool selected = list_->selectionModel()->hasSelection();
    table_->sort(section, header->sortIndicatorOrder());
    if (selected) emit selection_changed();
  });
  connect(list_, &ui::RowList::selection_changed, this, &CCountResultDlg::selection_changed);
  connect(export_, &QPushButton::clicked, this, &CCountResultDlg::count_results_to_excel);
}

void CCountResultDlg::SetResults(std::vector<CountResult> results, CountFit fit) {
  const QSignalBlocker quiet(this);
  // The engine counts y from the bottom row. The list shows it from the top, like the rulers and the status bar.
  for (CountResult& r : results) r.center_y = static_cast<float>(view_.image().height() - 1) - r.center_y;
  const int objects = static_cast<int>(results.size());
  setWindowTitle(objects == 1 ? lintavo_string("ids_count_object")
                              : format_text(lintavo_string("ids_count_objects"), objects));
  const int columns = table_->objects() ? table_->columnCount() : 0;
  table_->set_results(std::move(results), fit);
  QHeaderView* const header = list_->header();
  if (header->sortIndicatorSection() > 0) header->setSortIndicator(0, header->sortIndicatorOrder());
  if (columns != table_->columnCount()) {
    // The column of centres, with two numbers in each cell, gets more room than the others, and the column of the
    // objects' numbers gets less. The last column takes the rest.
    const int share = (width() - 50) / table_->columnCount();
    for (int i = 0; i < table_->columnCount(); ++i)
      list_->setColumnWidth(i, i == 0 ? share * 2 / 3 : i == 1 ? share * 4 / 3 : share);
  }
  export_->setEnabled(table_->objects() > 0);
  FillList();
}

void CCountResultDlg::FillList() {
  table_->set_scale(count_scale(view_.calibration()));
}

std::vector<int> CCountResultDlg::selected_objects() const {
  std::vector<int> numbers;
  for (const QItemSelectionRange& range : list_->selectionModel()->selection()) {
    for (int row = range.top(); row <= range.bottom(); ++row) {
      if (const int number = table_->object_at(row)) numbers.push_back(number);
    }
  }
  return numbers;
}

void CCountResultDlg::count_results_to_excel() {
  Sheet sheet = table_->sheet();
  sheet.pictures = {[picture = view_.image()] { return picture; }};
  open_sheet(this, view_.title(), sheet);
}
