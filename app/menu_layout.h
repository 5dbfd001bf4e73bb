// Where commands stand in the menu bar and the tool bars, for both modes. What they are called, do and when they are
// enabled stands in the modules. A number without a command in any module does not show; neither does a popup without
// entries.
#pragma once
#include <cstdint>
#include <span>

enum Mode : uint8_t { M = 1, A = 2, MA = 3 };  // microscope, astronomy

struct MenuRow {
  uint8_t depth;      // 0: in the menu bar
  int number;         // of the command; 0: a popup
  const char* popup;  // its text, or a key of texts.en
  uint8_t mode;
  bool separator;  // a line before it
  int last = 0;    // with number: a range of commands
};
std::span<const MenuRow> menu_layout();

struct ToolRow {
  int bar;     // 0 standard, 1 measurements, 2 astronomy
  int number;  // of a command or a box
  uint8_t mode;
  bool separator;
};
std::span<const ToolRow> tool_layout();

constexpr int kPaneCommands = 32040;    // + dock id: shows or hides it
constexpr int kWindowCommands = 32200;  // + place in the list of open windows
constexpr int kWindowCommandsLast = 32299;
