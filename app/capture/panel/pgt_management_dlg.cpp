#include "app/capture/panel/pgt_management_dlg.h"

#include <QGridLayout>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "app/capture/panel/pgt_name_dlg.h"
#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "ui/ask.h"
#include "ui/modal.h"
#include "ui/row_list.h"

namespace panel {
namespace {

constexpr uint64_t kLargestFile = 16 << 20;  // largest size of a file in bytes, enough for 40,000 parameter groups

}  // namespace

QString name_of(const PgtRecord& record) {
  return QStringView(pgt_name(record)).toString();
}

void tell_pgt_error(QWidget* parent, int result) {
  if (result >= 0) return;
  const char* const text = result == kPgtNoName     ? "ids_err_nullname"
                           : result == kPgtSameName ? "ids_err_samename"
                           : result == kPgtNoFile   ? "ids_err_openfile"
                           : result == kPgtFormat   ? "ids_err_fileformat"
                           : result == kPgtProduct  ? "ids_pgt_msg_product"
                                                    : "ids_err_generic";
  ui::ask(parent, lintavo_string(text));
}

CPgtManagementDlg::CPgtManagementDlg(QWidget* parent, std::u16string product, std::vector<PgtRecord> records)
    : Named(parent), product_(std::move(product)), records_(std::move(records)), list_(add<ui::RowList>("list")) {
  list_->set_columns({lintavo_string("ids_index"), lintavo_string("ids_name")}, {50});
  list_->setSelectionMode(QAbstractItemView::SingleSelection);
  auto* const buttons = new QVBoxLayout;
  buttons->addWidget(rename_ = add_button("rename", [this] { rename(); }));
  buttons->addWidget(remove_ = add_button("remove", [this] { remove(); }));
  buttons->addWidget(up_ = add_button("up", [this] { shift(-1); }));
  buttons->addWidget(down_ = add_button("down", [this] { shift(1); }));
  buttons->addWidget(add_button("import", [this] { import_file(); }));
  buttons->addWidget(add_button("export", [this] { export_file(); }));
  buttons->addStretch();
  auto* const grid = new QGridLayout(this);
  grid->addWidget(list_, 0, 0);
  grid->addLayout(buttons, 0, 1);
  grid->addWidget(add_buttons(), 1, 0, 1, 2);
  localise("IDD_PGTMAN");
  resize(460, 320);
  connect(list_, &ui::RowList::selection_changed, this, &CPgtManagementDlg::enable);
  fill(-1);
}

int CPgtManagementDlg::selected() const {
  return list_->selected_rows().value(0, -1);
}

void CPgtManagementDlg::fill(int selected) {
  list_->clear_rows();
  for (const PgtRecord& record : records_) list_->add_row({QString::number(list_->row_count() + 1), name_of(record)});
  if (selected >= 0) list_->set_current_row(selected);
  enable();
}

void CPgtManagementDlg::enable() {
  for (QPushButton* const button : {rename_, remove_}) button->setEnabled(selected() >= 0);
  for (QPushButton* const button : {up_, down_}) button->setEnabled(selected() >= 0 && records_.size() > 1);
}

void CPgtManagementDlg::rename() {
  const int row = selected();
  PgtRecord& record = records_[static_cast<size_t>(row)];
  ui::Modal<CPgtnameDlg> dialog(this, name_of(record));
  if (dialog.run() != QDialog::Accepted) return;
  pgt_set_name(record, dialog->name().toStdU16String());
  fill(row);
}

void CPgtManagementDlg::remove() {
  records_.erase(records_.begin() + selected());
  fill(-1);
}

void CPgtManagementDlg::shift(int by) {
  const int from = selected(), to = from + by;
  if (to < 0 || to >= std::ssize(records_)) return;
  std::iter_swap(records_.begin() + from, records_.begin() + to);
  fill(to);
}

void CPgtManagementDlg::import_file() {
  const auto file = ui::choose_file(this, {.kind = ui::FileQuestion::Open, .filter = lintavo_string("ids_pgt_filter")});
  if (!file) return;
  const auto bytes = platform::read_file(file.path().toStdString(), kLargestFile);
  const int result = bytes ? pgt_parse_blob(*bytes, product_, records_) : kPgtNoFile;
  result < 0 ? tell_pgt_error(this, result) : fill(-1);
}

void CPgtManagementDlg::export_file() {
  const auto file = ui::choose_file(this, {.kind = ui::FileQuestion::Save, .filter = lintavo_string("ids_pgt_filter")});
  if (file && !platform::write_file(file.path().toStdString(), pgt_build_blob(records_, product_)))
    tell_pgt_error(this, kPgtNoFile);
}

}  // namespace panel
