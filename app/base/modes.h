// The modes of the program. The rows of many tables, such as those of menus and file types, tell whether they are for
// one mode or for both.
#pragma once
#include "app/base/app_state.h"
#include "morvessa/morvessa.h"

inline Modes running_mode() {
  return g_astro_mode ? kAstronomy : kMicroscope;
}
