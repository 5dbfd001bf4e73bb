// Waiting for what other threads or the event loop do, for tests. The limit only ends a test that hangs.
#pragma once
#include "platform/clock.h"
#ifdef QT_CORE_LIB
#include <QCoreApplication>
#include <QEvent>
#endif

// Whether the condition came true. Events are handled meanwhile.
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
// All that waits now is handled, what was to be deleted later is gone.
inline void settle() {
  for (int i = 0; i < 50; ++i) QCoreApplication::processEvents();
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}
#endif
