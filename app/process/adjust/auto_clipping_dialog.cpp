#include "app/process/adjust/auto_clipping_dialog.h"

#include <QGridLayout>
#include <QGroupBox>
#include <QVBoxLayout>

#include "app/process/adjust/auto_clipping.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/number_box.h"

CAutoClippingDlg::CAutoClippingDlg(QWidget* parent) : Named(parent) {
  auto* const page = new QVBoxLayout(this);
  for (const auto& [name, clipping] : {std::pair("level", &kLevelClipping), {"contrast", &kContrastClipping}}) {
    auto* const group = add<QGroupBox>(name);
    auto* const grid = new QGridLayout(group);
    grid->setColumnStretch(0, 1);
    page->addWidget(group);
    for (const Setting<int>* setting : {&clipping->low, &clipping->high}) {
      const int line = grid->rowCount();
      auto* const box = add<ui::NumberBox>(QString::fromUtf8(setting->name), 0, kMostClipping, kClippingDecimals);
      box->set_number(setting->read());
      grid->addWidget(label(box), line, 0);
      grid->addWidget(box, line, 1);
      connect(box, &ui::NumberBox::edited, this, [this] { ok_button()->setEnabled(true); });
      boxes_.push_back({box, setting});
    }
  }
  page->addStretch();
  page->addWidget(add_buttons());
  localise("IDD_AUTOSETUP");
  ok_button()->setEnabled(false);
}

void CAutoClippingDlg::accept() {
  for (const auto& [box, setting] : boxes_) {
    const auto units = box->number();
    if (units >= setting->low && units <= setting->high) continue;
    ui::ask(this, lintavo_string(units ? "ids_outofrange" : "ids_inputv"), ui::Ask::Error);
    box->setFocus();
    box->selectAll();
    return;
  }
  const platform::SettingsBatch batch;
  for (const auto& [box, setting] : boxes_) setting->write(static_cast<int>(*box->number()));
  QDialog::accept();
}
