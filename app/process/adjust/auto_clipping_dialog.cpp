#include "app/process/adjust/auto_clipping_dialog.h"

#include <QGridLayout>
#include <QGroupBox>
#include <QVBoxLayout>

#include "app/process/commands/auto_clipping.h"
#include "lintavo/lintavo.h"
#include "platform/math.h"
#include "ui/ask.h"
#include "ui/num_edit.h"

namespace {

struct Row {
  int edit, spin;
  const char* setting;
};
constexpr struct {
  int id;
  Row rows[2];
} kGroups[] = {
    {1011, {{1427, 1469, "low_level"}, {1472, 1475, "high_level"}}},
    {1012, {{1479, 1481, "low_contrast"}, {1485, 1489, "high_contrast"}}},
};

}  // namespace

CAutoClippingDlg::CAutoClippingDlg(QWidget* parent) : Named(parent) {
  auto* const page = new QVBoxLayout(this);
  for (const auto& group : kGroups) {
    auto* const box = add<QGroupBox>(group.id);
    auto* const grid = new QGridLayout(box);
    grid->setColumnStretch(0, 1);
    page->addWidget(box);
    for (const Row& row : group.rows) {
      const int line = grid->rowCount();
      auto* const edit = add<ui::CNumEdit>(row.edit);
      auto* const spin = add<ui::CNumSpinCtrl>(row.spin);
      spin->AttachEdit(edit);
      spin->SetRange(0, static_cast<float>(kMostClipping) / kClippingUnits);
      spin->SetValue(static_cast<float>(read_clipping(row.setting)) / kClippingUnits);
      spin->SetStep(1.0f / kClippingUnits);
      auto* const number = new QHBoxLayout;
      number->setSpacing(0);
      number->addWidget(edit);
      number->addWidget(spin);
      grid->addWidget(label(row.edit), line, 0);
      grid->addLayout(number, line, 1);
      connect(edit, &QLineEdit::textChanged, this, [this] { at(1)->setEnabled(true); });
    }
  }
  page->addStretch();
  page->addWidget(add_buttons());
  localise("IDD_AUTOSETUP");
  at(1)->setEnabled(false);
}

void CAutoClippingDlg::accept() {
  for (const auto& group : kGroups) {
    for (const Row& row : group.rows) {
      auto* const edit = at<ui::CNumEdit>(row.edit);
      const int code = edit->ValidateText();
      if (code == ui::CNumEdit::Valid) continue;
      ui::ask(this, lintavo_string(code == ui::CNumEdit::OutOfRange ? "ids_outofrange" : "ids_inputv"), ui::Ask::Error);
      edit->setFocus();
      edit->selectAll();
      return;
    }
  }
  const platform::SettingsBatch batch;
  for (const auto& group : kGroups) {
    for (const Row& row : group.rows) {
      write_clipping(row.setting, round_int(at<ui::CNumEdit>(row.edit)->GetValue() * kClippingUnits));
    }
  }
  QDialog::accept();
}
