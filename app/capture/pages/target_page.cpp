#include "app/capture/pages/target_page.h"

#include <QHBoxLayout>
#include <QLineEdit>
#include <QVBoxLayout>

#include "app/base/app_state.h"
#include "app/base/targets.h"
#include "lintavo/lintavo.h"
#include "platform/file.h"
#include "ui/ask.h"
#include "ui/modal.h"
#include "ui/row_list.h"

namespace {

class CTargetNameDlg : public ui::Dialog {
 public:
  explicit CTargetNameDlg(QWidget* parent) : ui::Dialog(parent), name_(add<QLineEdit>("name")) {
    name_->setMaxLength(kLongestTarget);
    name_->setMinimumWidth(280);
    auto* const rows = new QVBoxLayout(this);
    rows->addWidget(label(name_));
    rows->addWidget(name_);
    rows->addWidget(add_buttons());
    localise("IDD_TARGETNAME");
    ok_button()->setEnabled(false);
    connect(name_, &QLineEdit::textChanged, this, [this] { ok_button()->setEnabled(!name().isEmpty()); });
  }
  QString name() const { return name_->text().trimmed(); }

 private:
  QLineEdit* const name_;
};

QString ask_file(QWidget* parent, ui::FileQuestion::Kind kind) {
  return ui::choose_file(parent, {.kind = kind, .filter = lintavo_string("ids_target_files")}).path();
}

}  // namespace

CTargetPage::CTargetPage() : names_(app().targets) {
  list_ = add<ui::RowList>("list");
  list_->set_columns({lintavo_string("ids_index"), lintavo_string("ids_name")}, {50});
  auto* const buttons = new QVBoxLayout;
  buttons->addWidget(add_button("add", [this] { add_name(); }));
  buttons->addWidget(remove_ = add_button("remove", [this] {
                       names_.removeAt(selected());
                       FillList(-1);
                       set_modified();
                     }));
  buttons->addWidget(up_ = add_button("up", [this] { move_name(-1); }));
  buttons->addWidget(down_ = add_button("down", [this] { move_name(1); }));
  buttons->addStretch();
  buttons->addWidget(add_button("import", [this] { import_list(); }));
  buttons->addWidget(add_button("export", [this] { export_list(); }));
  auto* const columns = new QHBoxLayout(this);
  columns->addWidget(list_, 1);
  columns->addLayout(buttons);
  localise("IDD_TARGET");
  FillList(-1);

  connect(list_, &ui::RowList::selection_changed, this, &CTargetPage::enable);
  connect(list_, &ui::RowList::delete_pressed, remove_, &QPushButton::click);
}

void CTargetPage::FillList(int selection) {
  list_->clear_rows();
  for (int i = 0; i < names_.size(); ++i) list_->add_row({QString::number(i + 1), names_[i]});
  if (selection >= 0) list_->set_current_row(selection);
  enable();
}

int CTargetPage::selected() const {
  const QList<int> rows = list_->selected_rows();
  return rows.size() == 1 ? rows[0] : -1;
}

void CTargetPage::enable() {
  remove_->setEnabled(selected() >= 0);
  for (QPushButton* button : {up_, down_}) button->setEnabled(selected() >= 0 && names_.size() > 1);
}

void CTargetPage::add_name() {
  ui::Modal<CTargetNameDlg> dialog(this);
  if (dialog.run() != QDialog::Accepted) return;
  const QString name = dialog->name();
  if (names_.contains(name)) {
    ui::ask(this, format_text(lintavo_string("ids_sametarget"), name), ui::Ask::Information);
    return;
  }
  names_ += name;
  FillList(selected());
  list_->scrollToBottom();
  set_modified();
}

void CTargetPage::move_name(int by) {
  const int from = selected(), to = from + by;
  if (to < 0 || to >= names_.size()) return;
  names_.swapItemsAt(from, to);
  FillList(to);
  set_modified();
}

void CTargetPage::import_list() {
  const QString path = ask_file(this, ui::FileQuestion::Open);
  if (path.isEmpty()) return;
  const auto file = platform::read_file(path.toStdString(), kLargestTargetFile);
  if (file && tgt_read(*file, names_)) return FillList(-1);
  ui::ask(this, format_text("%s: %s", lintavo_string(file ? "ids_target_damaged" : "ids_err_openfile"), path),
          ui::Ask::Error);
}

void CTargetPage::export_list() {
  const QString path = ask_file(this, ui::FileQuestion::Save);
  std::string error;
  if (path.isEmpty() || platform::write_file(path.toStdString(), tgt_write(names_), &error)) return;
  ui::ask(this, format_text(lintavo_string("ids_savefilefail1"), path, error), ui::Ask::Error);
}

bool CTargetPage::apply() {
  apply_target_list(names_);
  return true;
}
