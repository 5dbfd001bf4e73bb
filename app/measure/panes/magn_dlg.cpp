#include "app/measure/panes/magn_dlg.h"

#include <QGridLayout>
#include <QHeaderView>
#include <algorithm>

#include "app/base/app_state.h"
#include "app/base/shell.h"
#include "app/measure/settings.h"
#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "ui/ask.h"
#include "ui/modal.h"
#include "ui/row_list.h"

namespace measure {
namespace {

constexpr int kList = 1136, kClear = 1092, kDelete = 1101, kUp = 1097, kDown = 1111, kExport = 1115, kImport = 1123;
constexpr uint64_t kFileLimit = 1 << 20;

}  // namespace

CMagDlg::CMagDlg(QWidget* parent, std::vector<MagnEntry> entries) : Named(parent), entries_(std::move(entries)) {
  auto* const grid = new QGridLayout(this);
  auto* const rows = add<ui::RowList>(kList);
  grid->addWidget(rows, 0, 0, 7, 1);
  int row = 0;
  for (const int button : {kUp, kDown, kDelete, kClear, kImport, kExport}) {
    auto* const made = add<QPushButton>(button);
    made->setAutoDefault(false);
    grid->addWidget(made, row++, 1);
  }
  grid->setRowStretch(6, 1);
  grid->addWidget(add_buttons(), 7, 0, 1, 2);
  localise("IDD_MAG");
  rows->setSelectionMode(QAbstractItemView::SingleSelection);
  rows->set_columns({lintavo_string("ids_name"), lintavo_string("ids_res")}, {140});
  rows->items()->horizontalHeaderItem(1)->setTextAlignment(Qt::AlignCenter);
  const auto on = [this](int button, void (CMagDlg::*run)()) {
    connect(at<QPushButton>(button), &QPushButton::clicked, this, run);
  };
  connect(at<QPushButton>(kUp), &QPushButton::clicked, this, [this] { SwapEntries(-1); });
  connect(at<QPushButton>(kDown), &QPushButton::clicked, this, [this] { SwapEntries(1); });
  on(kDelete, &CMagDlg::remove);
  on(kClear, &CMagDlg::clear);
  on(kImport, &CMagDlg::import_file);
  on(kExport, &CMagDlg::export_file);
  connect(rows, &ui::RowList::selection_changed, this, &CMagDlg::UpdateButtons);
  connect(rows, &ui::RowList::delete_pressed, this, &CMagDlg::remove);
  resize(460, 340);
  FillList();
}

ui::RowList& CMagDlg::list() const {
  return *at<ui::RowList>(kList);
}

void CMagDlg::FillList(int chosen) {
  list().clear_rows();
  for (const MagnEntry& entry : entries_) {
    const int row = list().add_row({entry.name, QString::number(entry.pixelsPerMetre, 'f', g_layer_settings.Decimal)});
    list().items()->item(row, 1)->setTextAlignment(Qt::AlignCenter);
  }
  if (chosen >= 0) list().set_current_row(chosen);
  UpdateButtons();
}

void CMagDlg::UpdateButtons() {
  const int count = static_cast<int>(entries_.size()), row = list().selected_rows().value(0, -1);
  at(kDelete)->setEnabled(row >= 0);
  at(kUp)->setEnabled(row > 0);
  at(kDown)->setEnabled(row >= 0 && row < count - 1);
  for (const int button : {kClear, kExport}) at(button)->setEnabled(count > 0);
}

void CMagDlg::SwapEntries(int by) {
  const int row = list().selected_rows().value(0, -1), to = row + by;
  if (row < 0 || to < 0 || to >= static_cast<int>(entries_.size())) return;
  std::swap(entries_[static_cast<size_t>(row)], entries_[static_cast<size_t>(to)]);
  FillList(to);
}

void CMagDlg::remove() {
  const int row = list().selected_rows().value(0, -1);
  if (row < 0 || ui::ask(this, lintavo_string("ids_deleteitem"), ui::Ask::YesNo) != ui::Answer::Yes) return;
  entries_.erase(entries_.begin() + row);
  FillList();
}

void CMagDlg::clear() {
  if (ui::ask(this, lintavo_string("ids_deleteallitem"), ui::Ask::YesNo) != ui::Answer::Yes) return;
  entries_.clear();
  FillList();
}

void CMagDlg::import_file() {
  if (!entries_.empty() && ui::ask(this, lintavo_string("ids_mag_import"), ui::Ask::YesNo) != ui::Answer::Yes) return;
  const auto chosen = ui::choose_file(this, {.filter = lintavo_string("ids_magn_files")});
  if (!chosen) return;
  std::string error;
  const auto file = platform::read_file(chosen.path().toStdString(), kFileLimit, &error);
  int current = -1;  // that of whoever wrote the file
  if (!file) {
    ui::ask(this, lintavo_string("ids_err_openfile") + '\n' + QString::fromStdString(error), ui::Ask::Error);
  } else if (!magn_read(*file, entries_, current)) {
    ui::ask(this, lintavo_string("ids_err_fileformat"), ui::Ask::Error);
  }
  FillList();
}

void CMagDlg::export_file() {
  const auto chosen = ui::choose_file(
      this,
      {.kind = ui::FileQuestion::Save, .filter = lintavo_string("ids_magn_files"), .start = g_app_name + ".magn"});
  if (!chosen) return;
  std::string error;
  if (!platform::write_file(chosen.path().toStdString(), magn_write(entries_, 0), &error))
    ui::ask(this, lintavo_string("ids_err_savefile") + '\n' + QString::fromStdString(error), ui::Ask::Error);
}

void edit_magnifications(QWidget* parent) {
  ui::Modal<CMagDlg> dialog(parent, g_magnifications);
  if (dialog.run() != QDialog::Accepted) return;
  // The objective in use stays the same one, wherever it stands now.
  const QString current =
      g_magnification >= 0 ? g_magnifications[static_cast<size_t>(g_magnification)].name : QString();
  g_magnifications = dialog->entries();
  const auto found = std::ranges::find(g_magnifications, current, &MagnEntry::name);
  set_magnification(
      current.isEmpty() || found == g_magnifications.end() ? -1 : static_cast<int>(found - g_magnifications.begin()));
  shell().refresh_boxes();
}

}  // namespace measure
