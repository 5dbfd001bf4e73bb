/*
 * Turns pipeline settings into lookup tables, a colour matrix and radial gains, so that the costly
 * arithmetic is done once per sample value or radius and not once per pixel. The functions keep no
 * state between calls except default_curve, which holds the curves built on its first call.
 * Several table makers return an empty table when the setting changes nothing, and join_tables
 * uses that to skip a stage. Table entries are cut to the largest sample of the depth, so a value
 * from one table can index the next. gains_to_temp_tint searches color_temp_to_rgb to undo
 * temp_tint_to_gains.
 */
#include "camlib/isp/tables.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double kGreatestGain = 1e9;  // finite, since infinity times a black sample would be NaN

// Drops the fraction and limits the result to 0..max. The range is tested before the cast because
// a double outside int has no defined conversion; NaN fails both tests and gives 0.
int to_sample(double value, int max) {
  return value > max ? max : value > 0 ? static_cast<int>(value) : 0;
}

// Returns a table through all knots, without overshoot: its cubic pieces have limited slopes (Fritsch and Carlson).
IspTable smooth_table(const std::vector<std::array<double, 2>>& knots, int size) {
  // There must be at least two knots, with strictly rising x, or the divisions below break down.
  const size_t n = knots.size();
  std::vector<double> step(n - 1), slope(n);
  for (size_t i = 0; i + 1 < n; ++i) step[i] = (knots[i + 1][1] - knots[i][1]) / (knots[i + 1][0] - knots[i][0]);
  slope[0] = step[0];
  slope[n - 1] = step[n - 2];
  // A knot where the direction changes, or next to a flat piece, gets slope 0, so the curve turns
  // exactly at the knot and not beyond it.
  for (size_t i = 1; i + 1 < n; ++i) slope[i] = step[i - 1] * step[i] <= 0 ? 0 : (step[i - 1] + step[i]) / 2;
  for (size_t i = 0; i + 1 < n; ++i) {
    // A flat piece needs level ends to stay flat, and the ratios below would divide by zero.
    if (step[i] == 0) {
      slope[i] = slope[i + 1] = 0;
      continue;
    }
    const double a = slope[i] / step[i], b = slope[i + 1] / step[i], length = std::sqrt(a * a + b * b);
    // Both end slopes shrink by the same factor. With a = b = 3 the length is 4.24, so each ratio
    // becomes about 2.12.
    if (length > 3) {
      slope[i] = 3 / length * a * step[i];
      slope[i + 1] = 3 / length * b * step[i];
    }
  }
  IspTable table(static_cast<size_t>(size));
  // k only moves forward, since i rises; it stops at the last piece so that knots[k + 1] exists.
  size_t k = 0;
  for (int i = 0; i < size; ++i) {
    while (k + 2 < n && i > knots[k + 1][0]) ++k;
    const double width = knots[k + 1][0] - knots[k][0], t = (i - knots[k][0]) / width, u = 1 - t;
    const double value = knots[k][1] * (1 + 2 * t) * u * u + slope[k] * width * t * u * u +
                         knots[k + 1][1] * t * t * (3 - 2 * t) - slope[k + 1] * width * t * t * u;
    // Adding 0.5 makes the truncating cast round to the nearest integer, so knots with whole
    // values are met exactly.
    table[static_cast<size_t>(i)] = static_cast<uint16_t>(std::clamp(value + 0.5, 0.0, size - 1.0));
  }
  return table;
}

// Points of default_curve for 8 bits. For greater depths they are scaled, except for the three points that kCurves
// gives exactly.
constexpr int kCurve8[][2] = {{0, 0},    {1, 0},    {2, 1},     {4, 3},     {8, 10},    {16, 27},   {32, 60},
                              {64, 115}, {96, 159}, {128, 194}, {160, 220}, {192, 239}, {224, 250}, {255, 255}};
struct CurvePoints {
  int depth, quarter, half, three_quarters;
};
// default_curve needs exactly five rows here, and takes the last one for unknown depths.
constexpr CurvePoints kCurves[] = {{8, 115, 194, 239},
                                   {10, 460, 777, 956},
                                   {12, 1842, 3108, 3825},
                                   {14, 7371, 12432, 15302},
                                   {16, 29483, 49730, 61207}};

// At depth 10 the scale is 4: knot (96, 159) becomes (384, 636), but x = 128 gets the exact 777
// and not 194 * 4 = 776.
IspTable make_curve(const CurvePoints& points) {
  const int scale = 1 << (points.depth - 8), max = (1 << points.depth) - 1;
  std::vector<std::array<double, 2>> knots;
  for (const auto& [x, y] : kCurve8) {
    const int exact = x == 64 ? points.quarter : x == 128 ? points.half : x == 192 ? points.three_quarters : y * scale;
    // The end is set to max by hand: 255 * 4 = 1020 would leave the last entries of a 10-bit table
    // beyond the last knot.
    if (x == 255) {
      knots.push_back({static_cast<double>(max), static_cast<double>(max)});
    } else {
      knots.push_back({static_cast<double>(x * scale), static_cast<double>(exact)});
    }
  }
  return smooth_table(knots, max + 1);
}

}  // namespace

// Each value in first is used as an index into second, so second must be longer than the largest
// value in first.
IspTable join_tables(const IspTable& first, const IspTable& second) {
  if (first.empty() || second.empty()) return first.empty() ? second : first;
  IspTable joined(first.size());
  std::ranges::transform(first, joined.begin(), [&](uint16_t v) { return second[v]; });
  return joined;
}

int64_t WbGains::smallest() const {
  return std::min({gains[0], gains[1], gains[2]});
}

// Scales the gains so that the smallest becomes 256: {600, 512, 1024} gives {300, 256, 512}. If
// one scaled gain does not fit into 16 bits, all three fall back to 256, so no ratio is bent by
// clipping.
std::array<uint16_t, 3> WbGains::for_camera() const {
  const int64_t m = smallest();
  std::array<uint16_t, 3> out{256, 256, 256};
  // m is tested before the lambda divides by it.
  if (!active() || m <= 0 || std::ranges::any_of(gains, [&](int64_t g) { return g * 256 / m > 65535; })) return out;
  std::ranges::transform(gains, out.begin(), [&](int64_t g) { return static_cast<uint16_t>(g * 256 / m); });
  return out;
}

IspTable wb_table(int depth, const WbGains& wb, int channel) {
  const int64_t m = wb.smallest(), gain = wb.gains[static_cast<size_t>(channel)];
  // An empty result leaves the channel as it is; this also covers gains that have no usable ratio.
  if (m <= 0 || gain == m) return {};
  const int max = (1 << depth) - 1;
  IspTable table(static_cast<size_t>(max) + 1);
  for (int i = 0; i <= max; ++i) {
    table[static_cast<size_t>(i)] = static_cast<uint16_t>(
        to_sample(static_cast<double>(i) * static_cast<double>(gain) / static_cast<double>(m), max));
  }
  return table;
}

// Shifts the samples down without stretching them: at depth 8 and level 10, white becomes 245. The
// subtraction is done in int so that dark samples go below zero and are cut, not wrapped.
IspTable black_table(int depth, int level) {
  if (level <= 0) return {};
  IspTable table(size_t{1} << depth);
  for (size_t i = 0; i < table.size(); ++i) table[i] = static_cast<uint16_t>(std::max(static_cast<int>(i) - level, 0));
  return table;
}

// Applies contrast, then brightness, then gamma, each to the truncated result of the one before,
// so the order affects the values.
IspTable tone_table(int depth, int contrast, int brightness, int gamma) {
  if (contrast == 0 && brightness == 0 && gamma == 100) return {};
  const int max = (1 << depth) - 1;
  // Brightness 64 gives 255 / 127 - 1, about 1.008, so samples roughly double. Brightness must
  // stay below 128 to keep the divisor positive.
  const double middle = (max + 1) * 0.5, slope = 255.0 / (255 - 2 * std::max(brightness, 0)) - 1;
  IspTable table(static_cast<size_t>(max) + 1);
  for (int i = 0; i <= max; ++i) {
    // Distances from the middle grow by contrast / 255: with contrast 100 at depth 8, 64 becomes
    // 64 - 25.1, cut to 38.
    int v = contrast == 0 ? i : to_sample(i + contrast * (i - middle) / 255, max);
    v = brightness > 0 ? to_sample(slope * v + v, max) : std::max(v + v * 2 * brightness / 255, 0);
    // The power works on 0..1, so for a positive gamma black and white stay put; values below 100
    // brighten the tones between.
    if (gamma != 100) v = to_sample(max * std::pow(static_cast<double>(v) / max, gamma / 100.0), max);
    table[static_cast<size_t>(i)] = static_cast<uint16_t>(v);
  }
  return table;
}

// low and high are in 8-bit units at any depth. Input at high gives 255 << (depth - 8), for
// example 4080 at depth 12, and the line runs on from there until it is cut at max.
IspTable level_table(int depth, int low, int high) {
  const int max = (1 << depth) - 1, start = low << (depth - 8);
  IspTable table(static_cast<size_t>(max) + 1);
  for (int i = 0; i <= max; ++i) {
    table[static_cast<size_t>(i)] = static_cast<uint16_t>(std::min(std::max(i - start, 0) * 255 / (high - low), max));
  }
  return table;
}

// All five curves are built on the first call and live until the program ends, so callers may keep
// the reference.
const IspTable& default_curve(int depth) {
  static const std::array<IspTable, 5> curves = [] {
    std::array<IspTable, 5> made;
    std::ranges::transform(kCurves, made.begin(), make_curve);
    return made;
  }();
  for (size_t i = 0; i < curves.size(); ++i) {
    if (kCurves[i].depth == depth) return curves[i];
  }
  return curves.back();
}

bool neutral_hs(int hue, int saturation) {
  return hue == 0 && saturation == 128;
}

// Saturation 128 is a factor of 1. At 0 both c and t vanish and the three rows become equal luma
// weights, which gives grey. In each row the factors of c and of t add up to about 0, so greys
// keep their value at any hue.
IspMatrix hs_matrix(int hue, int saturation) {
  if (neutral_hs(hue, saturation)) return {1, 0, 0, 0, 1, 0, 0, 0, 1};
  const double angle = hue * std::numbers::pi / 180, s = saturation / 128.0;
  const double c = s * std::cos(angle), t = s * std::sin(angle);
  return {0.299 + 0.701 * c + 0.16774 * t,  0.587 - 0.587 * c + 0.329309 * t, 0.114 - 0.114 * c - 0.497049 * t,
          0.299 - 0.299 * c - 0.328113 * t, 0.587 + 0.413 * c + 0.035467 * t, 0.114 - 0.114 * c + 0.292646 * t,
          0.299 - 0.299 * c + 1.249547 * t, 0.587 - 0.587 * c - 1.046339 * t, 0.114 + 0.886 * c - 0.203207 * t};
}

std::array<int32_t, 9> combined_matrix(const IspMatrix& hs, const IspMatrix& color) {
  std::array<int32_t, 9> out{};
  for (size_t row = 0; row < 3; ++row) {
    for (size_t column = 0; column < 3; ++column) {
      double sum = 0;
      for (size_t k = 0; k < 3; ++k) sum += hs[row * 3 + k] * color[k * 3 + column];
      // A caller's matrix may hold any numbers, and even NaN.
      out[row * 3 + column] = std::isnan(sum) ? 0 : static_cast<int32_t>(std::clamp(sum, -64.0, 64.0) * 16384);
    }
  }
  return out;
}

// The corner distance is rounded: 640 x 480 gives 400 and thus 401 gains.
std::vector<double> vignet_gains(int width, int height, double amount, double mid_point) {
  const double corner = std::sqrt(height / 2.0 * (height / 2.0) + width / 2.0 * (width / 2.0));
  const int n = static_cast<int>(corner + 0.5);
  // One gain for each radius, from 0 in the centre to n in the corners.
  std::vector<double> gains(static_cast<size_t>(n) + 1);
  for (int i = 0; i <= n; ++i) {
    // Up to the radius n * mid_point the angle is 0 and the gain 1; beyond, the angle grows evenly
    // towards (1 - mid_point) * amount in the corner. A positive amount brightens by 1 / cos^4, a
    // negative one darkens by cos^4.
    const double c = std::cos(std::max(0.0, i - n * mid_point) / n * amount), c4 = c * c * c * c;
    gains[static_cast<size_t>(i)] = amount >= 0 ? std::min(1 / c4, kGreatestGain) : c4;
  }
  return gains;
}

// A formula for the temperature range gives chromaticity x, and y follows from x.
std::array<double, 3> color_temp_to_rgb(double t) {
  const double t2 = t * t, t3 = t2 * t;
  double x;
  if (t <= 4000) {
    x = 2.7475e8 / t3 - 985980 / t2 + 1174.44 / t + 0.145986;
  } else if (t <= 7000) {
    x = 2967800 / t2 - 4.607e9 / t3 + 99.11 / t + 0.244063;
  } else {
    x = 1901800 / t2 - 2.0064e9 / t3 + 247.48 / t + 0.23704;
  }
  // Luminance is taken as 1, so its terms in the conversion to red, green and blue are plain
  // constants.
  const double y = 2.87 * x - 3 * x * x - 0.275, cx = x / y, cz = (1 - x - y) / y;
  const double r = 3.24071 * cx - 1.53726 - 0.498571 * cz, g = 1.87599 - 0.969258 * cx + 0.0415557 * cz,
               b = 0.0556352 * cx - 0.203996 + 1.05707 * cz, m = std::max({b, g, r, 0.0});
  return {r / m, g / m, b / m};
}

// Gains are the reciprocals of the light's colour, so the strongest of red and blue needs the
// least gain. A tint above 1000 raises the green gain: 1200 at neutral temperature gives 307.
std::array<int32_t, 3> temp_tint_to_gains(int temperature, int tint) {
  if (temperature == 6503 && tint == 1000) return {256, 256, 256};
  const auto [r, g, b] = color_temp_to_rgb(std::clamp(temperature, 2000, 15000));
  const double t = std::clamp(tint, 200, 2500) / 1000.0;
  return {static_cast<int32_t>(256 / r), static_cast<int32_t>(256 / (g / t)), static_cast<int32_t>(256 / b)};
}

// Halves the temperature interval until blue / red matches that of the gains; this works because
// the ratio rises with temperature. Tint is then the green left over.
bool gains_to_temp_tint(const std::array<int32_t, 3>& gains, int* temperature, int* tint) {
  if (gains[0] == gains[1] && gains[1] == gains[2]) {
    *temperature = 6503;
    *tint = 1000;
    return true;
  }
  double a = 256.0 / gains[0], g = 256.0 / gains[1], c = 256.0 / gains[2];
  const double smallest = std::min({a, g, c});
  a /= smallest;
  g /= smallest;
  c /= smallest;
  double low = 2000, high = 15000, t = 8500;
  std::array<double, 3> rgb{};
  // The interval of 13000 is halved eleven times, to about 6, so a temperature comes back only
  // approximately.
  do {
    rgb = color_temp_to_rgb(t);
    (rgb[2] / rgb[0] > c / a ? high : low) = t;
    t = (high + low) * 0.5;
  } while (high - low > 10);
  *temperature = static_cast<int>(t);
  *tint = static_cast<int>(std::clamp(rgb[1] / rgb[0] / (g / a) * 1000, 0.0, 1e6));
  // The search cannot leave its interval, so the tint decides the result. Both outputs are written
  // even when it is false.
  return *temperature >= 2000 && *temperature <= 15000 && *tint >= 200 && *tint <= 2500;
}
