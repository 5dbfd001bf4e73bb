#include "app/measure/panes/calibrate_dlg.h"

#include <QActionGroup>
#include <QComboBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QLocale>
#include <QMenu>
#include <QPainter>
#include <QPointer>
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "app/base/setting.h"
#include "app/base/units.h"
#include "app/measure/settings.h"
#include "lintavo/lintavo.h"
#include "platform/text.h"
#include "ui/ask.h"

namespace measure {
namespace {

constexpr Setting<int> kUnitSlot{"Settings", "Man2DlgCombo", 4};
constexpr Setting<bool> kHEndPoints{"Settings", "EndPoint"};
constexpr int kNameUnits = 32;

// Returns a drawing for the dialog: a line over a known length of a stage micrometer.
QPixmap picture(const QWidget& widget) {
  constexpr QSize kSize(260, 56);
  QPixmap pixmap(kSize * widget.devicePixelRatioF());
  pixmap.setDevicePixelRatio(widget.devicePixelRatioF());
  pixmap.fill(Qt::transparent);
  QPainter painter(&pixmap);
  painter.setPen(widget.palette().color(QPalette::WindowText));
  constexpr int kLeft = 20, kStep = 11, kTicks = 21, kBase = 46;
  for (int i = 0; i < kTicks; ++i)
    painter.drawLine(kLeft + i * kStep, kBase, kLeft + i * kStep, kBase - (i % 10 == 0 ? 20 : i % 5 == 0 ? 14 : 9));
  painter.drawLine(kLeft, kBase, kLeft + (kTicks - 1) * kStep, kBase);
  painter.setPen(Qt::red);
  constexpr int kY = 16, kTo = kLeft + (kTicks - 1) * kStep;
  painter.drawLine(kLeft, kY, kTo, kY);
  for (const int x : {kLeft, kTo}) painter.drawRect(x - 3, kY - 3, 6, 6);
  return pixmap;
}

}  // namespace

bool ends_with_lines() {
  return kHEndPoints.read(QLocale::system().territory() == QLocale::China);
}

CCalibrateDlg::CCalibrateDlg(QWidget* parent)
    : Named(parent),
      magnification_(add<QComboBox>("magnification")),
      actual_length_(add<QLineEdit>("actual_length")),
      unit_(add<QComboBox>("unit")),
      pixels_(add<QLineEdit>("pixels")),
      result_(add<QLineEdit>("result")) {
  auto* const rows = new QFormLayout(this);
  auto* const image = add<QLabel>("picture");
  rows->addRow(image);
  magnification_->setEditable(true);
  magnification_->setInsertPolicy(QComboBox::NoInsert);
  magnification_->setCompleter(nullptr);
  rows->addRow(label(magnification_), magnification_);
  auto* const length = new QHBoxLayout;
  length->addWidget(actual_length_, 1);
  length->addWidget(unit_);
  rows->addRow(label(actual_length_), length);
  for (QLineEdit* edit : {pixels_, result_}) {
    edit->setReadOnly(true);
    edit->setFocusPolicy(Qt::ClickFocus);
    rows->addRow(label(edit), edit);
  }
  auto* const ends = add<QPushButton>("end_point");
  ends->setAutoDefault(false);
  auto* const last = new QHBoxLayout;
  last->addWidget(ends);
  last->addStretch(1);
  last->addWidget(add_buttons());
  rows->addRow(last);
  localise("IDD_CALIBRATE");
  image->setPixmap(picture(*this));
  image->setAlignment(Qt::AlignCenter);
  magnification_->addItems({"4X", "10X", "20X", "40X", "100X"});
  magnification_->setCurrentIndex(-1);

  auto* const menu = new QMenu(ends);
  auto* const styles = new QActionGroup(menu);
  for (const bool lines : {false, true}) {
    QAction* const action = menu->addAction(lintavo_string(lines ? "IDR_ENDPOINT.h_style" : "IDR_ENDPOINT.normal"));
    action->setCheckable(true);
    action->setChecked(lines == ends_with_lines());
    styles->addAction(action);
    connect(action, &QAction::triggered, this, [this, lines] {
      kHEndPoints.write(lines);
      emit line_changed();
    });
  }
  ends->setMenu(menu);

  for (int slot = 1; slot < unit_count(); ++slot) {
    const UnitRecord& unit = units().table()[static_cast<size_t>(slot)];
    unit_->addItem(format_text("%s (%s)", unit.name, unit_symbol(unit)));
  }
  int slot = units().slot() > 0 ? units().slot() : kUnitSlot.read();
  if (slot < 1) slot = 4;
  unit_->setCurrentIndex(std::min(slot, unit_->count()) - 1);

  const auto changed = [this] {
    Compute();
    emit line_changed();
  };
  connect(actual_length_, &QLineEdit::textChanged, this, changed);
  connect(unit_, &QComboBox::currentIndexChanged, this, changed);
  connect(magnification_, &QComboBox::editTextChanged, this, changed);
  Compute();
  magnification_->setFocus();
}

void CCalibrateDlg::SetLine(QPointF from, QPointF to) {
  length_ = std::hypot(from.x() - to.x(), from.y() - to.y());
  pixels_->setText(QString::number(length_, 'f', 3));
  Compute();
  emit line_changed();
}

QString CCalibrateDlg::GetLineLabel() const {
  const int slot = unit_->currentIndex() + 1;
  if (slot < 1) return {};
  return format_text("%.3f %s, %.3f %s", length_, lintavo_string("ids_calibratedlg_pixels"),
                     ui::read_float(actual_length_).value_or(0),
                     unit_symbol(units().table()[static_cast<size_t>(slot)]));
}

QString CCalibrateDlg::GetMagnificationName() const {
  QString name = magnification_->currentText().trimmed();
  const auto is_number = [](QString text) {
    return platform::parse_number(text.replace(',', '.').toStdString()).has_value();
  };
  if (is_number(name)) return name + 'X';
  if (name.size() > 1 && name.endsWith('x') && is_number(name.chopped(1))) name.back() = 'X';
  return name;
}

double CCalibrateDlg::Compute(QString* symbol) {
  const auto fail = [&](const char* key) {
    result_->setText(key ? lintavo_string(key) : QString());
    ok_button()->setEnabled(false);
    return -1.0;
  };
  const int slot = unit_->currentIndex() + 1;
  if (slot < 1) return fail(nullptr);
  kUnitSlot.write(slot);
  const auto length = ui::read_float(actual_length_);
  if (!length) return fail(nullptr);
  if (*length < 0) return fail("ids_calibratedlg_toosmall");
  const double per_unit = length_ / *length;
  if (!std::isnormal(per_unit)) return fail("ids_calibratedlg_toobig");
  const UnitRecord& unit = units().table()[static_cast<size_t>(slot)];
  const double per_metre = per_unit * unit.factor;
  if (per_metre >= FLT_MAX) return fail("ids_calibratedlg_toobig");
  if (per_metre <= FLT_MIN) return fail("ids_calibratedlg_toosmall");
  result_->setText(QString::number(per_metre, 'f', g_layer_settings.Decimal));
  ok_button()->setEnabled(!GetMagnificationName().isEmpty());
  if (symbol) *symbol = unit_symbol(unit);
  return per_metre;
}

void CCalibrateDlg::refuse(const QString& text) {
  magnification_->setFocus();
  asking_ = true;
  const QPointer<CCalibrateDlg> alive(this);
  ui::ask(this, text, ui::Ask::Error);
  if (alive) asking_ = false;
}

void CCalibrateDlg::accept() {
  const QString name = GetMagnificationName();
  if (name.isEmpty() || name.size() >= kNameUnits) return refuse(lintavo_string("ids_calibratedlg_magnification"));
  if (has_magnification(name)) return refuse(format_text(lintavo_string("ids_calibratedlg_magnificationexists"), name));
  QString symbol;
  const double per_metre = Compute(&symbol);
  if (!(per_metre > 0)) return;
  emit measured({name, per_metre, symbol});
  QDialog::accept();
}

}  // namespace measure
