// The two modes of the program, for tables whose rows are there in one of them or in both.
#pragma once
#include <cstdint>

#include "app/base/app_state.h"

enum Modes : uint8_t { kMicroscope = 1, kAstronomy = 2, kBothModes = 3 };

inline Modes running_mode() {
  return g_astro_mode ? kAstronomy : kMicroscope;
}
