// Calls C libraries that report errors with longjmp.
#pragma once
#include <csetjmp>

namespace morvessa {

// Calls f. Returns false if the library has left f with a jump to `back`, so f must have no objects with destructors.
// This function is never inlined: otherwise the changes that f has made could be in registers, which the jump resets.
template <class F>
[[gnu::noinline]] bool guarded(jmp_buf& back, F&& f) {
  if (setjmp(back)) return false;
  f();
  return true;
}

}  // namespace morvessa
