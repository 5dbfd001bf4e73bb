// How much of the darkest and brightest samples Auto Level and Auto Contrast cut off, as the user has set it.
#pragma once
#include <algorithm>

#include "app/base/app_state.h"

constexpr int kClippingUnits = 10000, kMostClipping = 999;  // 999 units: just below a tenth

inline int read_clipping(const char* name) {  // "low_level", "high_level", "low_contrast", "high_contrast"
  return read_setting_u("Brenlow/Adjust", name, 50, 0, kMostClipping);
}
inline void write_clipping(const char* name, int units) {
  write_setting("Brenlow/Adjust", name, std::clamp(units, 0, kMostClipping));
}
