// Commands that run a function on the picture, most of them from a dialog with sliders. One row of a module's table
// says all about such a command, in the menu and in the dialog.
#pragma once
#include <array>
#include <span>
#include <vector>

#include "app/base/shell.h"
#include "platform/change.h"

struct ToolSlider {
  const char* name;  // null: there is no such slider
  int low, high, opening;
};
struct ToolChoice {  // a radio button above the sliders
  const char* name;
  const char* letters = nullptr;  // new names for the sliders, a letter each; they begin anew
};
struct ToolValues {
  std::array<int, 3> at{};  // the sliders' positions
  int choice = 0;           // the place of the button chosen
};

struct Tool {
  Cmd command;
  TextKey text;  // in the menu
  const char* keys = nullptr;
  State (*state)(const Context&);
  const char* undo_key;
  Result (*run)(PackedDib&, const ToolValues&);

  const char* dialog = nullptr;  // the key of its texts; null: there is none
  std::array<ToolSlider, 3> sliders{};
  const char* group = nullptr;  // the name of the frame around the choices
  std::array<ToolChoice, 4> choices{};
  bool neutral = false;   // the opening values change nothing: OK is off until a slider moves
  bool tenths = false;    // values are tenths, and the undo entry tells the first
  bool defaults = false;  // has a button that brings the opening values back
};

// A module's commands: one for each tool, and the others. Those of tools share `run`, which finds its tool by the
// context's id.
std::vector<Command> with_tools(std::span<const Tool>, void (*run)(const Context&), std::span<const Command> others);
const Tool& find_tool(std::span<const Tool>, Cmd);

// The whole command of a tool with a dialog.
void run_tool_dialog(CScopeView&, const Tool&);
