// The tools of the Measurements menu, one row for each command. A shape knows how it is drawn, click by click.
#pragma once
#include <span>

#include "app/base/shell.h"
#include "app/measure/kinds.h"

namespace measure {

// Cmd::ObjectSelect selects; each other one makes a shape.
struct Tool {
  Cmd command;
  TextKey text;
  const char* icon;
  ShapeKind type;  // of make_shape, like the next
  int sub_kind = 0;
};
std::span<const Tool> tools();

}  // namespace measure
