// Functions for tests that wait for other threads or for the event loop. The time limit only ends a test that hangs.
#pragma once
#include "platform/clock.h"
#ifdef QT_CORE_LIB
#include <QCoreApplication>
#include <QEvent>
#endif

// Waits until the condition is true, but no longer than a minute, and handles events meanwhile. Returns whether the
// condition has become true.
template <class Condition>
bool eventually(Condition&& condition) {
  for (const uint64_t end = platform::tick_ms() + 60'000; platform::tick_ms() < end; platform::pause_ms(1)) {
#ifdef QT_CORE_LIB
    QCoreApplication::processEvents();
#endif
    if (condition()) return true;
  }
  return false;
}

#ifdef QT_CORE_LIB
// Handles all events that wait now, and deletes the objects that wait for their deletion.
inline void settle() {
  for (int i = 0; i < 50; ++i) QCoreApplication::processEvents();
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}
#endif
