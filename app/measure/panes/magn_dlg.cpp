#include "app/measure/panes/magn_dlg.h"

#include <QGridLayout>
#include <QHeaderView>
#include <algorithm>

#include "app/base/app_state.h"
#include "app/measure/settings.h"
#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "ui/ask.h"
#include "ui/modal.h"
#include "ui/row_list.h"

namespace measure {
namespace {

constexpr uint64_t kFileLimit = 1 << 20;

}  // namespace

CMagDlg::CMagDlg(QWidget* parent, std::vector<MagnEntry> entries)
    : Named(parent),
      entries_(std::move(entries)),
      list_(add<ui::RowList>("list")),
      up_(add<QPushButton>("up")),
      down_(add<QPushButton>("down")),
      delete_(add<QPushButton>("delete")),
      clear_(add<QPushButton>("clear")),
      import_(add<QPushButton>("import")),
      export_(add<QPushButton>("export")) {
  auto* const grid = new QGridLayout(this);
  grid->addWidget(list_, 0, 0, 7, 1);
  int row = 0;
  for (QPushButton* button : {up_, down_, delete_, clear_, import_, export_}) {
    button->setAutoDefault(false);
    grid->addWidget(button, row++, 1);
  }
  grid->setRowStretch(6, 1);
  grid->addWidget(add_buttons(), 7, 0, 1, 2);
  localise("IDD_MAG");
  list_->setSelectionMode(QAbstractItemView::SingleSelection);
  list_->set_columns({lintavo_string("ids_name"), lintavo_string("ids_res")}, {220});
  list_->items()->horizontalHeaderItem(1)->setTextAlignment(Qt::AlignCenter);
  connect(up_, &QPushButton::clicked, this, [this] { SwapEntries(-1); });
  connect(down_, &QPushButton::clicked, this, [this] { SwapEntries(1); });
  connect(delete_, &QPushButton::clicked, this, &CMagDlg::remove);
  connect(clear_, &QPushButton::clicked, this, &CMagDlg::clear);
  connect(import_, &QPushButton::clicked, this, &CMagDlg::import_file);
  connect(export_, &QPushButton::clicked, this, &CMagDlg::export_file);
  connect(list_, &ui::RowList::selection_changed, this, &CMagDlg::UpdateButtons);
  connect(list_, &ui::RowList::delete_pressed, this, &CMagDlg::remove);
  resize(460, 340);
  FillList();
}

void CMagDlg::FillList(int chosen) {
  list_->clear_rows();
  for (const MagnEntry& entry : entries_) {
    const int row = list_->add_row({entry.name, QString::number(entry.pixelsPerMetre, 'f', g_layer_settings.Decimal)});
    list_->items()->item(row, 1)->setTextAlignment(Qt::AlignCenter);
  }
  if (chosen >= 0) list_->set_current_row(chosen);
  UpdateButtons();
}

void CMagDlg::UpdateButtons() {
  const int count = static_cast<int>(entries_.size()), row = list_->selected_rows().value(0, -1);
  delete_->setEnabled(row >= 0);
  up_->setEnabled(row > 0);
  down_->setEnabled(row >= 0 && row < count - 1);
  for (QPushButton* button : {clear_, export_}) button->setEnabled(count > 0);
}

void CMagDlg::SwapEntries(int by) {
  const int row = list_->selected_rows().value(0, -1), to = row + by;
  if (row < 0 || to < 0 || to >= static_cast<int>(entries_.size())) return;
  std::swap(entries_[static_cast<size_t>(row)], entries_[static_cast<size_t>(to)]);
  FillList(to);
}

void CMagDlg::remove() {
  const int row = list_->selected_rows().value(0, -1);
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
  int index;  // read from the file but not used, since exported files always have 0 here
  const auto file = platform::read_file(chosen.path().toStdString(), kFileLimit, &error);
  if (!file) {
    ui::ask(this, lintavo_string("ids_err_openfile") + '\n' + QString::fromStdString(error), ui::Ask::Error);
  } else if (!magn_read(*file, entries_, index)) {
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
    ui::ask(this, format_text(lintavo_string("ids_savefilefail1"), chosen.path(), error), ui::Ask::Error);
}

void edit_magnifications(QWidget* parent) {
  ui::Modal<CMagDlg> dialog(parent, magnifications().table());
  if (dialog.run() != QDialog::Accepted) return;
  // The current magnification stays the current one, even if its place in the list has changed.
  const std::vector<MagnEntry>& entries = dialog->entries();
  const MagnEntry* const current = magnifications().current();
  const auto found = current ? std::ranges::find(entries, *current) : entries.end();
  magnifications().put(entries, found == entries.end() ? -1 : static_cast<int>(found - entries.begin()));
}

}  // namespace measure
