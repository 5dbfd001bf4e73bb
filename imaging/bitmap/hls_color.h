// One colour as red, green and blue and as hue, lightness and saturation, in single precision. Gradients and colour
// tables use this class; dib_adjust_color has formulas of its own.
#pragma once
#include "platform/types.h"

class HlsColor {
 public:
  explicit HlsColor(ColorRef rgb);
  HlsColor(float hue, float lightness, float saturation);

  ColorRef rgb() const { return rgb_; }
  float hue() const { return hue_; }  // 0..360; pure red has 360, and greys have 0
  float lightness() const { return lightness_; }
  float saturation() const { return saturation_; }

 private:
  ColorRef rgb_;
  float hue_ = 0, lightness_ = 0, saturation_ = 0;
};
