// The modes of the program. Each row of a table uses them to say whether it is for one mode or for both.
#pragma once
#include "app/base/app_state.h"
#include "morvessa/morvessa.h"

inline Modes running_mode() {
  return g_astro_mode ? kAstronomy : kMicroscope;
}
