#include "imaging/bitmap/hls_color.h"

#include <algorithm>

namespace {

// Converts a number from 0 to 1 to a byte. For a grey, the product in single precision is exactly the byte from which
// its lightness was made, so cutting off the fraction changes nothing.
unsigned to_level(float share) {
  return static_cast<unsigned>(std::clamp(share * 255.0f, 0.0f, 255.0f));
}

unsigned hls_component(float m1, float m2, float hue) {
  if (hue > 360) hue -= 360;
  if (hue < 0) hue += 360;
  if (hue < 60) return to_level(m1 + (m2 - m1) * hue / 60);
  if (hue < 180) return to_level(m2);
  if (hue < 240) return to_level(m1 + (m2 - m1) * (240 - hue) / 60);
  return to_level(m1);
}

}  // namespace

HlsColor::HlsColor(ColorRef rgb) : rgb_(rgb & 0xFFFFFF) {
  const auto r = static_cast<float>(red_of(rgb)), g = static_cast<float>(green_of(rgb)),
             b = static_cast<float>(blue_of(rgb));
  const float most = std::max({r, g, b}), least = std::min({r, g, b}), d = most - least;
  lightness_ = (most + least) / 510;
  if (d == 0) return;
  saturation_ = d / (lightness_ <= 0.5f ? most + least : 510 - most - least);
  if (b == most)
    hue_ = ((r - g) / d + 4) * 60;
  else if (g == most)
    hue_ = ((b - r) / d + 2) * 60;
  else
    hue_ = ((g - b) / d + 6) * 60;
  if (hue_ > 360) hue_ -= 360;
}

HlsColor::HlsColor(float hue, float lightness, float saturation)
    : hue_(hue), lightness_(lightness), saturation_(saturation) {
  if (saturation == 0) {
    const unsigned level = to_level(lightness);
    rgb_ = make_color(level, level, level);
    return;
  }
  const float m2 = lightness <= 0.5f ? lightness * (1 + saturation) : lightness + saturation - lightness * saturation;
  const float m1 = 2 * lightness - m2;
  rgb_ = make_color(hls_component(m1, m2, hue + 120), hls_component(m1, m2, hue), hls_component(m1, m2, hue - 120));
}
