// The mode that the program runs in, for tables whose rows are there in one of them or in both.
#pragma once
#include "app/base/app_state.h"
#include "morvessa/morvessa.h"

inline Modes running_mode() {
  return g_astro_mode ? kAstronomy : kMicroscope;
}
