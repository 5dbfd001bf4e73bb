#include "camlib/core/load_watcher.h"

#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdio>
#include <mutex>
#include <system_error>
#include <thread>

#include "platform/clock.h"

namespace {

constexpr unsigned kProcessors = 8;
constexpr int kBusy = 18;  // percent from which on the others go first

struct Watcher {
  std::mutex lock;
  std::atomic<int> users{0};
  std::thread thread;

  ~Watcher() {  // the library goes while a camera still streams
    std::lock_guard guard(lock);
    users = 0;
    if (thread.joinable()) thread.join();
  }
};
Watcher& watcher() {
  static Watcher one;
  return one;
}

SystemTimes read_times(int file) {
  std::array<char, 256> text{};
  SystemTimes t;
  long long user = 0, nice = 0, system = 0, idle = 0, wait = 0, irq = 0, soft = 0, stolen = 0;
  if (pread(file, text.data(), text.size() - 1, 0) <= 0) return t;
  if (sscanf(text.data(), "cpu %lld %lld %lld %lld %lld %lld %lld %lld", &user, &nice, &system, &idle, &wait, &irq,
             &soft, &stolen) >= 4) {
    t.idle = idle + wait;
    t.kernel = system + irq + soft + stolen + t.idle;
    t.user = user + nice;
  }
  return t;
}

void spin_millisecond(bool yield) {
  for (const uint64_t start = platform::tick_us(); platform::tick_us() - start <= 1000;)
    if (yield) sched_yield();
}

void watch() {
  const sched_param none{};
  sched_setscheduler(0, SCHED_IDLE, &none);
  const int file = open("/proc/stat", O_RDONLY | O_CLOEXEC);
  std::array<SystemTimes, 50> ring;
  for (size_t n = 0; watcher().users > 0; n++) {
    SystemTimes& newest = ring[n % ring.size()];
    newest = read_times(file);
    spin_millisecond(n + 1 >= ring.size() && system_load(ring[(n + 1) % ring.size()], newest) >= kBusy);
  }
  if (file >= 0) close(file);
}

}  // namespace

int system_load(const SystemTimes& from, const SystemTimes& to) {
  const long long all = to.kernel - from.kernel + to.user - from.user;
  return all == 0 ? 0 : static_cast<int>((all - (to.idle - from.idle)) * 100 / all);
}

LoadWatcher::LoadWatcher() {
  if (std::thread::hardware_concurrency() < kProcessors) return;
  Watcher& w = watcher();
  std::lock_guard guard(w.lock);
  if (w.users++ > 0) return;
  try {
    w.thread = std::thread(watch);
  } catch (const std::system_error&) {  // the stream works without it
  }
}

LoadWatcher::~LoadWatcher() {
  if (std::thread::hardware_concurrency() < kProcessors) return;
  Watcher& w = watcher();
  std::lock_guard guard(w.lock);
  if (w.users == 0 || --w.users > 0) return;
  if (w.thread.joinable()) w.thread.join();
}

bool LoadWatcher::running() {
  Watcher& w = watcher();
  std::lock_guard guard(w.lock);
  return w.thread.joinable();
}
