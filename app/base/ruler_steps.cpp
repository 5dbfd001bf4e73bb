#include "app/base/ruler_steps.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <initializer_list>
#include <iterator>

namespace {
constexpr int kNumberRoom = 40;  // width in pixels that a number at a tick needs
}

RulerStep ruler_tick_step(double factor, double calibration, double a, double b, int c) {
  RulerStep result;
  for (const double value : {factor, calibration, a, b}) {
    if (!std::isfinite(value) || value <= 0) return result;
  }
  double e = 180 * factor / calibration * b / a;
  if (!std::isfinite(e) || e <= 0) return result;
  while (e >= 10) e /= 10, ++result.exponent;
  while (e < 1) e *= 10, --result.exponent;
  if (c > 1) {
    e *= c;
    while (e > 10) e /= 10, result.step *= 10;
  }
  result.step *= e < 2 ? 1 : e < 5 ? 2 : 5;
  return result;
}

int ruler_pixel_step(int num, int den) {
  const int64_t v = den > 0 ? static_cast<int64_t>(num) * 100 / den : 0;
  static constexpr struct {
    int most, step;
  } kSteps[] = {{1, 500}, {5, 100}, {25, 50}, {40, 20}, {100, 10}, {200, 5}, {400, 2}};
  const auto* const row = std::ranges::find_if(kSteps, [v](const auto& r) { return v <= r.most; });
  int64_t step = row == std::end(kSteps) ? 1 : row->step;
  // Every tenth tick has a number of up to six digits, so ten steps must be at least kNumberRoom pixels wide.
  for (const int wider : {100, 200, 500, 1000, 2000, 5000, 10000, 20000}) {
    if (10 * step * num < int64_t{kNumberRoom} * den) step = std::max<int64_t>(step, wider);
  }
  return static_cast<int>(step);
}
