#include "app/capture/time_lapse_block.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QRadioButton>

#include "app/base/setting_keys.h"
#include "ui/count_edit.h"

TimeLapse load_autoastro_settings() {
  return {kAstroCaptureAll.read(), kAstroInterval.read(), kAstroLimitOn.read(), kAstroTimes.read()};
}

TimeLapseBlock::TimeLapseBlock(const TimeLapse& now, QWidget* parent) : ui::Form(parent) {
  every_frame_ = add<QRadioButton>("every_frame");
  auto* const time_slot = add<QRadioButton>("time_slot");
  interval_ = add<ui::CountEdit>("interval", now.interval, 1, TimeLapse::kLongestInterval);
  limited_ = add<QCheckBox>("limited");
  images_ = add<ui::CountEdit>("images", now.images, 1, TimeLapse::kMostImages);
  (now.every_frame ? every_frame_ : time_slot)->setChecked(true);
  limited_->setChecked(now.limited);
  interval_->setEnabled(!now.every_frame);
  images_->setEnabled(now.limited);

  auto* const rows = new QGridLayout(this);
  rows->setContentsMargins(0, 0, 0, 0);
  rows->addWidget(every_frame_, 0, 0, 1, 2);
  rows->addWidget(time_slot, 1, 0);
  rows->addWidget(interval_, 1, 1);
  rows->addWidget(limited_, 2, 0);
  rows->addWidget(images_, 2, 1);
  rows->setColumnStretch(2, 1);
  localise("IDD_AUTO");

  connect(time_slot, &QRadioButton::toggled, interval_, &QWidget::setEnabled);
  connect(limited_, &QCheckBox::toggled, images_, &QWidget::setEnabled);
}

bool TimeLapseBlock::check() {
  return interval_->check() && images_->check();
}

TimeLapse TimeLapseBlock::choices() const {
  return {every_frame_->isChecked(), interval_->value(), limited_->isChecked(), images_->value()};
}
