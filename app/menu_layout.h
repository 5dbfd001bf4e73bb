// The places of commands in the menu bar and the tool bars, for both modes. Their texts, work and states stand in the
// modules. A command without a row in any module does not show; neither does a popup without entries.
#pragma once
#include <cstdint>
#include <span>

#include "app/base/modes.h"
#include "app/base/shell.h"

struct MenuRow {
  uint8_t depth;      // 0: in the menu bar
  Cmd id;             // None: a popup
  const char* popup;  // key of its text
  Modes modes;
  bool separator;  // a line before it
  int count = 1;   // more: a range of commands
};
std::span<const MenuRow> menu_layout();

enum class ToolBar { Standard, Measurements, Astronomy };
struct ToolRow {
  ToolBar bar;
  Cmd id;  // a command or a box
  Modes modes;
  bool separator = false;
};
std::span<const ToolRow> tool_layout();
