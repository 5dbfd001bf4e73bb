// The one table of shapes: a row for each tool of the Measurements menu, and for whatever else stands in stored layers.
// Drawing and measuring are the business of their classes.
#pragma once
#include <memory>
#include <span>

#include "app/base/shell.h"
#include "app/measure/kind_style.h"

namespace measure {

class Shape;

struct Tool {
  Cmd command;  // None: no tool draws it
  TextKey text;
  const char* icon;
  ShapeKind kind;      // what it counts as
  ShapeKind type;      // of its stored record, like the next
  int sub_kind;        // told apart by its class
  Style style;         // whose defaults it takes
  const char* prefix;  // of automatic names; kinds with the same one are counted together. Empty: no names
  std::span<const LabelKind> labels;  // the first one replaces any other; empty: no label
  size_t points;                      // clicks that make it complete, or with which a list of vertices begins
  std::unique_ptr<Shape> (*make)(const Tool&);
};

std::span<const Tool> tools();                  // those that are drawn, in the order of their commands
const Tool* find_tool(int type, int sub_kind);  // of a stored record; null: no class reads it

}  // namespace measure
