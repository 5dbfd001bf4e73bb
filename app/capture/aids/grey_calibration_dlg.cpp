#include "app/capture/aids/grey_calibration_dlg.h"

#include <QFormLayout>
#include <QTimer>

namespace {
constexpr int kInterval = 250;  // milliseconds between two measurements
}

CGreycalibrationDlg::CGreycalibrationDlg(const QRect& area, DovrinHandle source, QWidget* parent)
    : Named(parent), area_(area), source_(source) {
  setAttribute(Qt::WA_DeleteOnClose);
  auto* const rows = new QFormLayout(this);
  rows->setSizeConstraint(QLayout::SetFixedSize);
  rows->addRow(add<QLabel>("help"));
  red_ = add<QLabel>("red");
  green_ = add<QLabel>("green");
  blue_ = add<QLabel>("blue");
  for (QLabel* const mean : {red_, green_, blue_}) rows->addRow(label(mean), mean);
  rows->addRow(add_buttons(QDialogButtonBox::Ok));
  localise("IDD_GREYCALIBRATION");

  auto* const timer = new QTimer(this);
  timer->callOnTimeout(this, &CGreycalibrationDlg::measure);
  timer->start(kInterval);
  measure();
}

void CGreycalibrationDlg::measure() {
  const auto mean = dovrin_get_mean(source_, area_);
  const auto text = [&](double DovrinMean::*channel) { return mean ? QString::number(*mean.*channel, 'f', 1) : ""; };
  red_->setText(text(&DovrinMean::red));
  green_->setText(text(&DovrinMean::green));
  blue_->setText(text(&DovrinMean::blue));
}
