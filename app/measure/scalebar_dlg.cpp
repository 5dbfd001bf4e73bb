#include "app/measure/scalebar_dlg.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QSpinBox>
#include <QVBoxLayout>

#include "app/base/units.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

namespace measure {
namespace {

constexpr int kLength = 1039, kUnit = 1143;
constexpr double kLeast = 2.220446049250313e-16;  // metres

}  // namespace

QString format_unit_length(double metres) {
  const double factor = g_unit_table[static_cast<size_t>(g_current_unit)].factor, value = factor * metres;
  if (!(factor > kLeast) || !(metres > kLeast)) return {};
  int decimals = 2;  // three digits that count, below 1
  for (double v = value; v + kLeast < 1 && decimals < 40; v *= 10) ++decimals;
  QString text = QString::number(value, 'f', decimals);
  while (text.endsWith('0')) text.chop(1);
  if (text.endsWith('.')) text.chop(1);
  return text;
}

CScalebarlenDlg::CScalebarlenDlg(QWidget* parent, double metres) : Named(parent), length_(metres) {
  auto* const rows = new QVBoxLayout(this);
  auto* const line = new QHBoxLayout;
  auto* const edit = add<QLineEdit>(kLength);
  auto* const unit = add<QComboBox>(kUnit);
  line->addWidget(label(kLength));
  line->addWidget(edit, 1);
  line->addWidget(unit);
  rows->addLayout(line);
  rows->addWidget(add_buttons());
  localise("IDD_SCALEBARLEN");
  for (int slot = 1; slot < unit_count(); ++slot) {
    const UnitRecord& u = g_unit_table[static_cast<size_t>(slot)];
    unit->addItem(u.name + " (" + unit_symbol(u) + ')');
  }
  unit->setCurrentIndex(g_current_unit - 1);
  if (metres > 0) edit->setText(format_unit_length(metres));
  connect(edit, &QLineEdit::textChanged, this, &CScalebarlenDlg::update_ok);
  connect(unit, &QComboBox::currentIndexChanged, this, &CScalebarlenDlg::update_ok);
  update_ok();
  edit->setFocus();
}

void CScalebarlenDlg::update_ok() {
  at(1)->setEnabled(at<QComboBox>(kUnit)->currentIndex() >= 0 && !at<QLineEdit>(kLength)->text().trimmed().isEmpty());
}

void CScalebarlenDlg::accept() {
  const int unit = at<QComboBox>(kUnit)->currentIndex();
  if (unit < 0) return;
  const auto number = read_float(kLength);
  const double metres = number ? *number / g_unit_table[static_cast<size_t>(unit) + 1].factor : 0;
  if (!(metres > kLeast)) {
    at(kLength)->setFocus();
    ui::ask(this, lintavo_string("ids_inputv"));
    return;
  }
  length_ = metres;
  QDialog::accept();
}

CScalebarpxdlg::CScalebarpxdlg(QWidget* parent, int pixels) : Named(parent) {
  auto* const rows = new QVBoxLayout(this);
  auto* const line = new QHBoxLayout;
  auto* const edit = add<QSpinBox>(kLength);
  edit->setRange(10, 10000);
  edit->setValue(pixels);
  edit->selectAll();
  line->addWidget(label(kLength));
  line->addWidget(edit, 1);
  rows->addLayout(line);
  rows->addWidget(add_buttons());
  localise("IDD_SCALEBARPX");
}

int CScalebarpxdlg::pixels() const {
  return at<QSpinBox>(kLength)->value();
}

}  // namespace measure
