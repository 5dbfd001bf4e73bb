// The barrier for exceptions: around the library's functions, its threads and destructors. The caller's process goes
// on when memory, threads or file descriptors run out, and the log tells of it.
#pragma once
#include <exception>

#include "camlib/log/debug_log.h"
#include "platform/mutex.h"

// The result of f, or failure when it throws. f may have REQUIRES: it runs under what the caller holds.
template <class R, class F>
PLATFORM_WATCH(no_thread_safety_analysis)
R guarded(R failure, F&& f) {
  try {
    return f();
  } catch (const std::exception& e) {
    debug_log(1, "%s", e.what());
    return failure;
  }
}

// False: f has thrown.
template <class F>
bool guarded(F&& f) {
  return guarded(false, [&]() PLATFORM_WATCH(no_thread_safety_analysis) { return f(), true; });
}
