// Runs the reactor for tests of code that belongs on it.
#pragma once
#include <functional>
#include <future>
#include <thread>

#include "netcam/usys/usys_reactor.h"

namespace quorlan {

// A reactor on its own thread, as the library runs it.
struct Running {
  usys_smartptr<usys_reactor> reactor = make_counted<usys_reactor>();
  std::thread thread{[this] { reactor->run(); }};
  ~Running() { stop(); }
  void stop() {
    if (!thread.joinable()) return;
    reactor->terminate();
    thread.join();
  }
  void call(std::function<void()> task) {  // runs the task on the reactor's thread and waits for its end
    std::promise<void> done;
    reactor->post_task([&] {
      task();
      done.set_value();
    });
    done.get_future().wait();
  }
};

}  // namespace quorlan
