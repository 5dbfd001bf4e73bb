#include "app/capture/panel/cooling_group.h"

#include <QGridLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QRadioButton>
#include <QSignalBlocker>
#include <QSlider>
#include <QVBoxLayout>
#include <algorithm>
#include <cmath>

#include "app/base/setting_keys.h"
#include "app/base/units.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"

namespace panel {
namespace {

constexpr uint32_t kSwitchableCooler = ZENTRIX_FLAG_TEC | ZENTRIX_FLAG_TEC_ONOFF;
constexpr int kMostTenths = 300;  // the target lies between -30 and 30 degrees Celsius; the unit is a tenth of a degree

double in_users_unit(int tenths) {
  return kCelsius.read() ? tenths / 10.0 : tenths / 10.0 * 1.8 + 32;
}

}  // namespace

CCameraCoolDlg::CCameraCoolDlg() {
  auto* const column = new QVBoxLayout(this);
  auto* const cooler = new QGridLayout(add<QGroupBox>("tec"));
  cooler->addWidget(on_ = add<QRadioButton>("on"), 0, 0);
  cooler->addWidget(off_ = add<QRadioButton>("off"), 0, 1);
  target_ = add<QLineEdit>("target");
  target_->setAlignment(Qt::AlignRight);
  target_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  cooler->addWidget(label(target_), 1, 0, 1, 2);
  cooler->addWidget(target_, 2, 0);
  cooler->addWidget(apply_ = add<QPushButton>("apply"), 2, 1);
  for (const int i : {0, 1}) cooler->setColumnStretch(i, 1);
  auto* const fan = new QHBoxLayout(add<QGroupBox>("fan"));
  fan->addWidget(add<QLabel>("fan_off"));
  fan->addWidget(fan_ = add<QSlider>("fan_speed", Qt::Horizontal), 1);
  fan->addWidget(add<QLabel>("fan_high"));
  fan_->setPageStep(1);
  column->addWidget(cooler->parentWidget());
  column->addWidget(fan->parentWidget());
  localise("IDD_CAMERACOOL");
  label_ = label(target_)->text();

  for (QRadioButton* const button : {on_, off_}) {
    connect(button, &QRadioButton::clicked, this, [this, button] {
      if (HZentrix camera = camera_with(kSwitchableCooler)) camera->put_TEC(button == on_);
      show_state();
    });
  }
  connect(fan_, &QSlider::valueChanged, this, [this](int speed) {
    if (HZentrix camera = camera_with(ZENTRIX_FLAG_FAN)) camera->put_Fan(static_cast<uint16_t>(speed));
    show_state();
  });
  connect(target_, &QLineEdit::textEdited, this, [this] { apply_->setEnabled(true); });
  connect(target_, &QLineEdit::returnPressed, this, &CCameraCoolDlg::OnApplyTarget);
  connect(apply_, &QPushButton::clicked, this, &CCameraCoolDlg::OnApplyTarget);
  connect(&units(), &Units::temperature_changed, this, &CCameraCoolDlg::UpdateTemperatureUnit);
}

HZentrix CCameraCoolDlg::camera_with(uint32_t flags) const {
  return (camera_context().model.flags & flags) == flags ? native_camera() : nullptr;
}

void CCameraCoolDlg::Refresh() {
  const HZentrix with_fan = camera_with(ZENTRIX_FLAG_FAN);
  const auto why_grey = [this](uint32_t flags) {
    return native_camera() && !camera_with(flags) ? lintavo_string("ids_camera_lacks") : QString();
  };
  target_->parentWidget()->setToolTip(why_grey(ZENTRIX_FLAG_TEC));
  fan_->parentWidget()->setToolTip(why_grey(ZENTRIX_FLAG_FAN));
  const QSignalBlocker blocker(fan_);
  fan_->setEnabled(with_fan);
  fan_->setRange(0, with_fan ? std::max(0, with_fan->get_FanMaxSpeed()) : 0);
  UpdateTemperatureUnit();
}

void CCameraCoolDlg::UpdateTemperatureUnit() {
  QString text = label_;
  const QString unit = lintavo_string(kCelsius.read() ? "ids_ucelsius" : "ids_ufahrenheit");
  if (const qsizetype colon = text.lastIndexOf(':'); colon >= 0) text.insert(colon, format_text("(%s)", unit));
  label(target_)->setText(text);
  const HZentrix camera = camera_with(kSwitchableCooler);
  int tenths = 0;
  const bool known = camera && succeeded(camera->get_TECTarget(&tenths));
  target_->setText(known ? format_text("%.1f", in_users_unit(tenths)) : QString());
  show_state();
}

void CCameraCoolDlg::show_state() {
  const HZentrix switchable = camera_with(kSwitchableCooler);
  int on = camera_with(ZENTRIX_FLAG_TEC) != nullptr;
  if (switchable) switchable->get_TEC(&on);
  (on ? on_ : off_)->setChecked(true);
  on_->setEnabled(switchable);
  off_->setEnabled(switchable);
  target_->setEnabled(switchable && on);
  apply_->setEnabled(target_->isEnabled() && target_->isModified());
  uint16_t speed = 0;
  if (HZentrix camera = camera_with(ZENTRIX_FLAG_FAN)) camera->get_Fan(&speed);
  const QSignalBlocker blocker(fan_);
  fan_->setValue(speed);
}

void CCameraCoolDlg::OnApplyTarget() {
  target_->setFocus();  // otherwise the fan would get the focus when the button for the target is disabled
  const HZentrix camera = camera_with(kSwitchableCooler);
  if (!camera) return;
  const auto typed = ui::read_float(target_);
  const double tenths = typed ? std::nearbyint((kCelsius.read() ? *typed : (*typed - 32) / 1.8) * 10) : NAN;
  if (std::abs(tenths) <= kMostTenths) {
    camera->put_TECTarget(static_cast<int>(tenths));
    return UpdateTemperatureUnit();  // reads the target back from the camera and shows it in the box
  }
  target_->setModified(false);
  apply_->setEnabled(false);
  if (target_->text().trimmed().isEmpty()) return;
  ui::ask(this, typed ? format_text(lintavo_string("ids_tecoutofrange"), in_users_unit(-kMostTenths),
                                    in_users_unit(kMostTenths))
                      : lintavo_string("ids_inputv"));
}

}  // namespace panel
