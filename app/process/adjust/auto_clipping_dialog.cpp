#include "app/process/adjust/auto_clipping_dialog.h"

#include <QGridLayout>
#include <QGroupBox>
#include <QVBoxLayout>

#include "app/process/adjust/auto_clipping.h"
#include "app/process/plots/number_row.h"
#include "lintavo/lintavo.h"
#include "platform/math.h"
#include "ui/ask.h"

namespace {

// The edits have the names of their settings.
constexpr struct {
  const char *name, *settings[2];
} kGroups[] = {{"level", {"low_level", "high_level"}}, {"contrast", {"low_contrast", "high_contrast"}}};

}  // namespace

CAutoClippingDlg::CAutoClippingDlg(QWidget* parent) : Named(parent) {
  auto* const page = new QVBoxLayout(this);
  for (const auto& group : kGroups) {
    auto* const box = add<QGroupBox>(group.name);
    auto* const grid = new QGridLayout(box);
    grid->setColumnStretch(0, 1);
    page->addWidget(box);
    for (const char* setting : group.settings) {
      constexpr float kUnits = kClippingUnits;
      const int line = grid->rowCount();
      auto* const edit = add<ui::CNumEdit>(setting);
      grid->addWidget(label(edit), line, 0);
      grid->addLayout(
          with_spin(edit, 0, kMostClipping / kUnits, 1 / kUnits, static_cast<float>(read_clipping(setting)) / kUnits),
          line, 1);
      connect(edit, &QLineEdit::textChanged, this, [this] { ok_button()->setEnabled(true); });
      edits_.push_back({edit, setting});
    }
  }
  page->addStretch();
  page->addWidget(add_buttons());
  localise("IDD_AUTOSETUP");
  ok_button()->setEnabled(false);
}

void CAutoClippingDlg::accept() {
  for (const auto& [edit, setting] : edits_) {
    const int code = edit->ValidateText();
    if (code == ui::CNumEdit::Valid) continue;
    ui::ask(this, lintavo_string(code == ui::CNumEdit::OutOfRange ? "ids_outofrange" : "ids_inputv"), ui::Ask::Error);
    edit->setFocus();
    edit->selectAll();
    return;
  }
  const platform::SettingsBatch batch;
  for (const auto& [edit, setting] : edits_) write_clipping(setting, round_int(edit->GetValue() * kClippingUnits));
  QDialog::accept();
}
