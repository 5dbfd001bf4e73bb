#include "app/imagewin/res_dialog.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLineEdit>
#include <algorithm>
#include <cfloat>

#include "app/base/app_state.h"
#include "app/base/magn.h"
#include "app/base/units.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

namespace {
constexpr int kUnit = 1143, kMagnification = 1147, kValue = 1039;
}

CResDlg::CResDlg(QWidget* parent, double pixels_per_metre)
    : Named(parent), calibration_(pixels_per_metre), shown_(pixels_per_metre) {
  auto* const rows = new QFormLayout(this);
  auto* const magnification = add<QComboBox>(kMagnification);
  magnification->addItem(lintavo_string("ids_color_custom"));
  for (const MagnEntry& entry : g_magnifications) magnification->addItem(entry.name);
  rows->addRow(label(kMagnification), magnification);
  auto* const value = add<QLineEdit>(kValue);
  rows->addRow(label(kValue), value);
  auto* const unit = add<QComboBox>(kUnit);
  for (int slot = 1; slot < unit_count(); ++slot) {
    const UnitRecord& record = g_unit_table[static_cast<size_t>(slot)];
    unit->addItem(format_text("%s (%s)", record.name, unit_symbol(record)), slot);
  }
  unit->setCurrentIndex(read_setting("Settings", "ResDlgCombo", 4, 1, std::max(1, unit->count())) - 1);
  rows->addRow(label(kUnit), unit);
  rows->addRow(add_buttons());
  localise("IDD_RES");
  at(1)->setEnabled(false);
  show_value();

  connect(magnification, &QComboBox::activated, this, [this](int index) {
    if (index < 1 || index > static_cast<int>(g_magnifications.size())) return;
    shown_ = g_magnifications[static_cast<size_t>(index) - 1].pixelsPerMetre;
    show_value();
    edited();
  });
  connect(value, &QLineEdit::textEdited, this, [this] {
    at<QComboBox>(kMagnification)->setCurrentIndex(0);
    shown_ = read_float(kValue).value_or(0) * factor();
    edited();
  });
  connect(unit, &QComboBox::activated, this, &CResDlg::show_value);  // the same scale in another unit
}

double CResDlg::factor() const {
  const int slot = at<QComboBox>(kUnit)->currentData().toInt();
  return slot > 0 ? g_unit_table[static_cast<size_t>(slot)].factor : 1;
}

void CResDlg::show_value() {
  at<QLineEdit>(kValue)->setText(QString::number(shown_ / factor(), 'g', 8));
}

void CResDlg::edited() {
  changed_ = true;
  at(1)->setEnabled(true);
}

void CResDlg::accept() {
  if (changed_) {
    const auto typed = read_float(kValue);
    if (!typed || *typed <= FLT_MIN || *typed >= FLT_MAX) {
      ui::ask(this, lintavo_string(typed ? "ids_outofrange" : "ids_inputv"), ui::Ask::Error);
      at(kValue)->setFocus();
      return;
    }
    // A magnification's own value has more digits than the text.
    const double shown = shown_ / factor();
    calibration_ = QString::number(shown, 'g', 8).toDouble() == *typed ? shown_ : *typed * factor();
    if (!(calibration_ > DBL_MIN)) calibration_ = 0;
  }
  write_setting("Settings", "ResDlgCombo", at<QComboBox>(kUnit)->currentIndex() + 1);
  QDialog::accept();
}
