#include "app/capture/panel/exposure_scale.h"

#include <algorithm>
#include <cmath>

namespace panel {
namespace {

constexpr double kThird = 0.3333333333333333;
constexpr uint32_t kSecond = 1000000, kMinute = 60 * kSecond, kHour = 60u * kMinute;

}  // namespace

SliderRange exposure_slider_range(uint32_t minimum, uint32_t maximum) {
  const double low = std::pow(double(minimum) * maximum * maximum, kThird) / 1000 + 1;
  return {static_cast<int>(low), static_cast<int>(maximum / 1000)};
}

int exposure_slider_position(uint32_t time, uint32_t minimum, uint32_t maximum) {
  const auto [low, high] = exposure_slider_range(minimum, maximum);
  if (high < low) return low;
  const auto position = static_cast<int64_t>(std::pow(time / (high * 1000.0), kThird) * high);
  return static_cast<int>(std::clamp<int64_t>(position, low, high));
}

uint32_t exposure_slider_time(int position, uint32_t minimum, uint32_t maximum) {
  const auto [low, high] = exposure_slider_range(minimum, maximum);
  if (position <= low) return minimum;
  if (position >= high) return maximum;
  const double x = double(position) / high;
  return static_cast<uint32_t>(std::clamp<int64_t>(static_cast<int64_t>(x * x * high * 1000 * x), minimum, maximum));
}

QString format_exposure_short(uint32_t time) {
  QString text;
  if (time > kMinute) {
    constexpr struct {
      uint32_t length;
      char letter;
    } kUnits[] = {{kHour, 'h'}, {kMinute, 'm'}, {kSecond, 's'}};
    for (const auto& unit : kUnits) {
      if (time >= unit.length) text += QString::number(time / unit.length) + unit.letter;
      time %= unit.length;
    }
    if (time == 0) return text;
  }
  text += QString::number(time / 1000);
  if (time % 1000) {
    text += QStringLiteral(".%1").arg(time % 1000, 3, 10, QLatin1Char('0'));
    while (text.endsWith('0')) text.chop(1);
  }
  return text + "ms";
}

QString format_exposure_long(uint32_t time) {
  const uint32_t m = time % kHour / kMinute, s = time % kMinute / kSecond, ms = time % kSecond / 1000, us = time % 1000;
  if (time >= kHour) return QString::asprintf("%uh%02um%02us%03u.%03ums", time / kHour, m, s, ms, us);
  if (time > kMinute) return QString::asprintf("%um%02us%03u.%03ums", m, s, ms, us);
  return QString::asprintf("%u.%03ums", time / 1000, us);
}

}  // namespace panel
