#include "app/base/shell.h"

#include <cassert>

namespace {
Shell* current = nullptr;
}

Shell& shell() {
  assert(current);
  return *current;
}
void set_shell(Shell* s) {
  current = s;
}
bool has_shell() {
  return current != nullptr;
}
