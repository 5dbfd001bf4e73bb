// For tests: a window that records its messages.
#pragma once
#include <QCoreApplication>
#include <functional>
#include <vector>

#include "dovrin/dovrin.h"
#include "platform/clock.h"
#include "platform/testing/wait.h"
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
