#include "app/imagewin/tick_scale.h"

#include <QLocale>
#include <algorithm>
#include <cmath>

#include "app/base/app_state.h"
#include "app/base/ruler_steps.h"
#include "app/base/units.h"
#include "platform/math.h"

TickScale::TickScale(double calibration, double factor, Zoom zoom) : zoom_(zoom ? zoom : Zoom{1, 1}) {
  const double unit_px = calibration / factor;
  if (calibration > 0 && factor > 0 && std::isfinite(unit_px) && unit_px > 0) {
    const RulerStep labelled = ruler_tick_step(factor, calibration, zoom_.num, zoom_.den, 1);
    unit_px_ = unit_px;
    step_ = static_cast<int>(labelled.step);
    exponent_ = labelled.exponent - 1;
  } else {
    step_ = ruler_pixel_step(zoom_.num, zoom_.den);
  }
}

double TickScale::value(int64_t tick) const {
  const double steps = static_cast<double>(tick * step_);
  // Division gives the decimal fraction with the smallest error: 3 / 10 is 0.3, but 3 * 0.1 is not.
  return exponent_ < 0 ? steps / std::pow(10.0, -exponent_) : steps * std::pow(10.0, exponent_);
}

int TickScale::position(int64_t tick, Zoom other) const {
  if (calibrated()) return round_int(value(tick) * unit_px_ * other.ratio());
  return mul_div(static_cast<int>(tick * step_), other.num, other.den);
}

int64_t TickScale::first_from(int position) const {
  const double tick_px = (calibrated() ? value(1) * unit_px_ : step_) * zoom_.ratio();
  int64_t tick = std::max<int64_t>(0, static_cast<int64_t>(position / tick_px) - 1);
  while (this->position(tick) < position) ++tick;
  return tick;
}

QString TickScale::label(int64_t tick) const {
  return QString::number(value(tick), 'f', QLocale::FloatingPointShortest);
}

double ruler_unit_factor() {
  return g_astro_mode ? 0 : std::max(0.0, units().current().factor);
}
