#include "app/measure/panes/unit_page.h"

#include <QFormLayout>
#include <QGridLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QSignalBlocker>
#include <algorithm>

#include "app/measure/panes/options_sheet.h"
#include "app/measure/panes/pane.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/modal.h"
#include "ui/row_list.h"

namespace measure {
namespace {

constexpr int kCurrent = 1;  // the column that marks the current unit
// Lengths of the name and of the symbol in the unit file, in UTF-16 units with the final zero.
constexpr int kNameUnits = 64, kSymbolUnits = 16;

}  // namespace

ui::SheetPage* make_unit_page() {
  return new CUnitPage;
}

CUnitPage::CUnitPage()
    : list_(add<ui::RowList>("list")), add_(add<QPushButton>("add")), delete_(add<QPushButton>("delete")) {
  auto* const grid = new QGridLayout(this);
  grid->addWidget(list_, 0, 0, 3, 1);
  grid->addWidget(add_, 0, 1);
  grid->addWidget(delete_, 1, 1);
  grid->setRowStretch(2, 1);
  localise("IDD_UNIT");
  list_->setSelectionMode(QAbstractItemView::SingleSelection);
  list_->setItemDelegateForColumn(kCurrent, new CheckDelegate(CheckDelegate::Radio, list_));
  list_->set_columns(
      {lintavo_string("ids_layer_unit0"), lintavo_string("ids_layer_unit1"), lintavo_string("ids_layer_unit2"),
       lintavo_string("ids_layer_unit3"), lintavo_string("ids_layer_unit4")},
      {120, 70, 64, 74, 90});
  list_->setMinimumSize(440, 300);
  for (int column = 1; column < 5; ++column)
    list_->items()->horizontalHeaderItem(column)->setTextAlignment(Qt::AlignCenter);
  connect(list_, &ui::RowList::selection_changed, this, [this] { delete_->setEnabled(own(list_->current_row())); });
  connect(list_->items(), &QStandardItemModel::itemChanged, this, [this](QStandardItem* item) {
    if (item->column() != kCurrent) return;
    if (item->checkState() == Qt::Checked) current_ = item->row();
    const QSignalBlocker quiet(list_->items());
    for (int row = 0; row < list_->row_count(); ++row)
      list_->items()->item(row, kCurrent)->setCheckState(row == current_ ? Qt::Checked : Qt::Unchecked);
    list_->viewport()->update();
    set_modified();
  });
  connect(add_, &QPushButton::clicked, this, &CUnitPage::add_unit);
  connect(delete_, &QPushButton::clicked, this, &CUnitPage::delete_unit);
  connect(list_, &ui::RowList::delete_pressed, this, &CUnitPage::delete_unit);
}

bool CUnitPage::own(int row) const {
  return row >= 0 && row < unit_count(units_) && !units_[static_cast<size_t>(row)].system;
}

void CUnitPage::init() {
  units_ = units().table();
  current_ = units().slot();
  fill();
}

void CUnitPage::fill() {
  const QSignalBlocker quiet(this);
  list_->clear_rows();
  for (int i = 0; i < unit_count(units_); ++i) {
    const UnitRecord& unit = units_[static_cast<size_t>(i)];
    list_->add_row({unit.name,
                    {},
                    unit_symbol(unit),
                    lintavo_string(unit.system ? "ids_layer_sysunit" : "ids_layer_userunit"),
                    unit.factor > 0 ? QString::number(unit.factor) : lintavo_string("ids_layer_na")});
    for (int column = 1; column < 5; ++column) list_->items()->item(i, column)->setTextAlignment(Qt::AlignCenter);
    QStandardItem* const current = list_->items()->item(i, kCurrent);
    current->setCheckable(true);
    const QSignalBlocker silent(list_->items());
    current->setCheckState(i == current_ ? Qt::Checked : Qt::Unchecked);
  }
  delete_->setEnabled(false);
}

void CUnitPage::add_unit() {
  ui::Modal<CAddunitDlg> dialog(this, units_);
  if (dialog.run() != QDialog::Accepted) return;
  const int slot = unit_count(units_);
  if (slot == kUnitSlots) {
    ui::ask(this, lintavo_string("ids_layer_toomanyunit"), ui::Ask::Information);
    return;
  }
  units_[static_cast<size_t>(slot)] = dialog->unit();
  fill();
  set_modified();
}

void CUnitPage::delete_unit() {
  const int row = list_->current_row();
  if (!own(row)) return;
  if (current_ == row) current_ = 0;
  if (current_ > row) --current_;
  std::rotate(units_.begin() + row, units_.begin() + row + 1, units_.end());
  units_.back() = {};
  fill();
  set_modified();
}

bool CUnitPage::apply() {
  units().put(units_, current_);
  return true;
}

CAddunitDlg::CAddunitDlg(QWidget* parent, const UnitTable& others)
    : Named(parent),
      others_(others),
      name_(add<QLineEdit>("name")),
      scale_(add<QLineEdit>("scale")),
      symbol_(add<QLineEdit>("symbol")) {
  auto* const rows = new QFormLayout(this);
  for (QLineEdit* edit : {name_, scale_, symbol_}) rows->addRow(label(edit), edit);
  auto* const hint = add<QLabel>("hint", lintavo_string("ids_layer_addunit"));
  hint->setWordWrap(true);
  rows->addRow(hint);
  rows->addRow(add_buttons());
  localise("IDD_ADDUNIT");
  name_->setMaxLength(kNameUnits);
  symbol_->setMaxLength(kSymbolUnits);
  scale_->setText("1");
  for (QLineEdit* edit : {name_, scale_, symbol_})
    connect(edit, &QLineEdit::textChanged, this, [this] { ok_button()->setEnabled(!check(false)); });
  ok_button()->setEnabled(false);
  name_->setFocus();
}

UnitRecord CAddunitDlg::unit() const {
  const QString symbol = symbol_->text().trimmed();
  return {false, true, ui::read_float(scale_).value_or(-1), name_->text().trimmed(), symbol, symbol};
}

std::optional<CAddunitDlg::Problem> CAddunitDlg::check(bool others_too) const {
  const UnitRecord entry = unit();
  if (entry.name.isEmpty()) return Problem{"ids_layer_unitname", name_};
  if (entry.name.size() >= kNameUnits) return Problem{"ids_layer_nametolong", name_};
  if (entry.symbol.isEmpty()) return Problem{"ids_layer_unitsymbol", symbol_};
  if (entry.symbol.size() >= kSymbolUnits) return Problem{"ids_layer_symboltolong", symbol_};
  if (!(entry.factor > 1e-36 && entry.factor < 1e36)) return Problem{"ids_layer_invalidratio", scale_};
  for (int i = 0; others_too && i < unit_count(others_); ++i) {
    const UnitRecord& other = others_[static_cast<size_t>(i)];
    if (!other.name.compare(entry.name, Qt::CaseInsensitive)) return Problem{"ids_layer_sameunit", name_};
    if (!other.symbol.compare(entry.symbol, Qt::CaseInsensitive)) return Problem{"ids_layer_samesymbol", symbol_};
  }
  return std::nullopt;
}

void CAddunitDlg::accept() {
  const auto problem = check(true);
  if (!problem) return QDialog::accept();
  ui::ask(this, lintavo_string(problem->key), ui::Ask::Information);
  problem->control->setFocus();
}

}  // namespace measure
