// Runs a reactor, for tests of code that needs the reactor's thread.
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
  void call(std::function<void()> task) {  // runs the task on the reactor's thread and returns when the task has ended
    std::promise<void> done;
    reactor->post_task([&] {
      task();
      done.set_value();
    });
    done.get_future().wait();
  }
};

}  // namespace quorlan
