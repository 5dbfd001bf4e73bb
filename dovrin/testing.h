// A window that keeps what it is told, for tests.
#pragma once
#include <QCoreApplication>
#include <functional>
#include <vector>

#include "dovrin/dovrin.h"
#include "platform/clock.h"
#include "ui/message_target.h"

class TestWindow : public ui::MessageTarget {
 public:
  void on_message(platform::Message& m) override {
    messages.push_back(m);
    if (handler) handler(m);
  }
  int count(uint32_t number) const {
    return static_cast<int>(
        std::count_if(messages.begin(), messages.end(), [&](auto& m) { return m.number == number; }));
  }
  std::vector<platform::Message> messages;
  std::function<void(platform::Message&)> handler;
};

// Runs the event loop until it is true; the limit only ends a test that hangs.
inline bool eventually(const std::function<bool()>& condition) {
  for (const uint64_t end = platform::tick_ms() + 60000; platform::tick_ms() < end; platform::pause_ms(1)) {
    QCoreApplication::processEvents();
    if (condition()) return true;
  }
  return false;
}
// All that waits now is handled.
inline void settle() {
  for (int i = 0; i < 50; ++i) QCoreApplication::processEvents();
}
