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

constexpr double kLeast = 2.220446049250313e-16;  // lengths and factors up to this value count as 0
constexpr int kFewestPixels = 10, kMostPixels = 10000;

}  // namespace

QString format_unit_length(double metres) {
  const double factor = units().current().factor, value = factor * metres;
  if (!(factor > kLeast) || !(metres > kLeast)) return {};
  int decimals = 2;  // a length below 1 gets three digits after its leading zeros
  for (double v = value; v + kLeast < 1 && decimals < 40; v *= 10) ++decimals;
  QString text = QString::number(value, 'f', decimals);
  while (text.endsWith('0')) text.chop(1);
  if (text.endsWith('.')) text.chop(1);
  return text;
}

CScalebarlenDlg::CScalebarlenDlg(QWidget* parent, double metres)
    : Named(parent), length_(metres), number_(add<QLineEdit>("number")), unit_(add<QComboBox>("unit")) {
  auto* const rows = new QVBoxLayout(this);
  auto* const line = new QHBoxLayout;
  line->addWidget(label(number_));
  line->addWidget(number_, 1);
  line->addWidget(unit_);
  rows->addLayout(line);
  rows->addWidget(add_buttons());
  localise("IDD_SCALEBARLEN");
  for (int slot = 1; slot < unit_count(); ++slot) {
    const UnitRecord& u = units().table()[static_cast<size_t>(slot)];
    unit_->addItem(u.name + " (" + unit_symbol(u) + ')');
  }
  unit_->setCurrentIndex(units().slot() - 1);
  number_->setText(format_unit_length(metres));
  number_->selectAll();
  connect(number_, &QLineEdit::textChanged, this, &CScalebarlenDlg::update_ok);
  connect(unit_, &QComboBox::currentIndexChanged, this, &CScalebarlenDlg::update_ok);
  update_ok();
  number_->setFocus();
}

void CScalebarlenDlg::update_ok() {
  ok_button()->setEnabled(unit_->currentIndex() >= 0 && !number_->text().trimmed().isEmpty());
}

void CScalebarlenDlg::accept() {
  const int unit = unit_->currentIndex();
  if (unit < 0) return;
  const auto number = ui::read_float(number_);
  const double metres = number ? *number / units().table()[static_cast<size_t>(unit) + 1].factor : 0;
  if (!(metres > kLeast)) {
    number_->setFocus();
    ui::ask(this, lintavo_string("ids_inputv"));
    return;
  }
  length_ = metres;
  QDialog::accept();
}

CScalebarpxdlg::CScalebarpxdlg(QWidget* parent, int pixels) : Named(parent), pixels_(add<ui::SpinBox>("pixels")) {
  auto* const rows = new QVBoxLayout(this);
  auto* const line = new QHBoxLayout;
  // The box takes more numbers than are allowed, so that accept() can tell the user about a wrong one. The box itself
  // would silently drop a number outside its range.
  pixels_->setRange(0, 999999);
  pixels_->setValue(pixels);
  line->addWidget(label(pixels_));
  line->addWidget(pixels_, 1);
  rows->addLayout(line);
  rows->addWidget(add_buttons());
  localise("IDD_SCALEBARPX");
}

void CScalebarpxdlg::accept() {
  if (pixels() >= kFewestPixels && pixels() <= kMostPixels) return QDialog::accept();
  pixels_->setFocus();
  pixels_->selectAll();
  ui::ask(this, format_text(lintavo_string("ids_int_minmax"), kFewestPixels, kMostPixels));
}

int CScalebarpxdlg::pixels() const {
  return pixels_->value();
}

}  // namespace measure
