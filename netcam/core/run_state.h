// Whether a stream runs, and whether it stands still.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

namespace quorlan {

// Any thread.
class RunState {
 public:
  bool running() const { return running_; }
  bool paused() const { return paused_; }
  void pause(bool on) {
    {
      const std::lock_guard guard(lock_);  // a sleeper has either seen the change or waits already
      paused_ = on;
    }
    changed_.notify_all();
  }
  void stop() {  // for good
    running_ = false;
    pause(false);
  }
  // Shorter when either changes.
  void sleep(std::chrono::microseconds time) {
    std::unique_lock guard(lock_);
    changed_.wait_for(guard, time, [&, paused = paused_.load()] { return !running_ || paused_ != paused; });
  }

 private:
  std::atomic<bool> running_{true}, paused_{false};
  std::mutex lock_;
  std::condition_variable changed_;
};

// False: there is none to be had.
template <class F>
bool start_thread(std::thread& thread, F&& body) {
  try {
    thread = std::thread(std::forward<F>(body));
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

}  // namespace quorlan
