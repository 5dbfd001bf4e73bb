#include "imaging/bitmap/colour_models.h"

#include <algorithm>
#include <cmath>

namespace bitmap {
namespace {

constexpr double kDegrees = 57.29577951308238;  // degrees in a radian

uint8_t to_level(double value) {
  return static_cast<uint8_t>(std::clamp(value + 0.5, 0.0, 255.0));
}

uint8_t hls_component(double m1, double m2, double hue) {
  while (hue > 360) hue -= 360;
  while (hue < 0) hue += 360;
  if (hue < 60) return to_level((m1 + (m2 - m1) * hue / 60) * 255);
  if (hue < 180) return to_level(m2 * 255);
  if (hue < 240) return to_level((m1 + (m2 - m1) * (240 - hue) / 60) * 255);
  return to_level(m1 * 255);
}

}  // namespace

Hls rgb_to_hls(const uint8_t* bgr) {
  const double b = bgr[0] / 255.0, g = bgr[1] / 255.0, r = bgr[2] / 255.0;
  const double most = std::max({r, g, b}), least = std::min({r, g, b});
  const double lightness = (most + least) / 2;
  if (most == least) return {-1, lightness, 0};
  const double d = most - least;
  const double saturation = lightness < 0.5 ? d / (most + least) : d / (2 - most - least);
  double hue = r == most ? (g - b) / d : g == most ? (b - r) / d + 2 : (r - g) / d + 4;
  hue *= 60;
  if (hue < 0) hue += 360;
  if (hue > 360) hue -= 360;
  return {hue, lightness, saturation};
}

void hls_to_rgb(const Hls& colour, uint8_t* bgr) {
  const auto [hue, l, s] = colour;
  if (s == 0) {
    bgr[0] = bgr[1] = bgr[2] = to_level(l * 255);
    return;
  }
  const double m2 = l <= 0.5 ? l * (1 + s) : l + s - l * s;
  const double m1 = 2 * l - m2;
  bgr[2] = hls_component(m1, m2, hue + 120);
  bgr[1] = hls_component(m1, m2, hue);
  bgr[0] = hls_component(m1, m2, hue - 120);
}

Hsi rgb_to_hsi(const uint8_t* bgr) {
  const double b = bgr[0] / 255.0, g = bgr[1] / 255.0, r = bgr[2] / 255.0;
  const double least = std::min({r, g, b});
  const double intensity = (r + g + b) / 3;
  if (bgr[0] == bgr[1] && bgr[1] == bgr[2]) return {-1, 0, intensity};
  const double saturation = intensity < 1e-5 ? 0 : 1 - 3 * least / (r + g + b);
  const double quotient = ((r - g) + (r - b)) / 2 / std::sqrt((r - g) * (r - g) + (r - b) * (g - b));
  const double angle = quotient > 1 ? 0 : quotient < -1 ? 3.1415926535 : std::acos(quotient);
  const double hue = angle * kDegrees;
  return {g < b ? 360 - hue : hue, saturation, intensity};
}

void hsi_to_rgb(const Hsi& colour, uint8_t* bgr) {
  auto [hue, s, i] = colour;
  if (s == 0) {
    bgr[0] = bgr[1] = bgr[2] = to_level(i * 255);
    return;
  }
  if (hue > 360) hue -= 360;
  if (hue < 0) hue += 360;
  // The colour circle is divided into three parts. In each of them, one component is the smallest, and depends only on
  // the saturation. Another component follows the hue. The remaining one makes the sum of all components 1.
  const int third = hue > 0 && hue <= 120 ? 0 : hue > 120 && hue <= 240 ? 1 : 2;
  const double h = hue - 120 * third;
  const double lead = (1 + s * std::cos(h / kDegrees) / std::cos((60 - h) / kDegrees)) / 3, least = (1 - s) / 3;
  const double rest = 1 - (lead + least);
  const double r = third == 0 ? lead : third == 1 ? least : rest;
  const double g = third == 0 ? rest : third == 1 ? lead : least;
  const double b = third == 0 ? least : third == 1 ? rest : lead;
  const double most = std::max({r, g, b});
  const double scale = 3 * i * most > 1 ? 1 / most : 3 * i;
  bgr[2] = to_level(r * 255 * scale);
  bgr[1] = to_level(g * 255 * scale);
  bgr[0] = to_level(b * 255 * scale);
}

}  // namespace bitmap
