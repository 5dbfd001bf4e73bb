#include "netcam/usys/usys_reactor.h"

#include <poll.h>

#include <algorithm>
#include <cerrno>

#include "netcam/usys/usys_log.h"
#include "platform/clock.h"

namespace quorlan {
namespace {
constexpr int kWatched = 64;     // the most sockets that are watched for reading at a time, and the most for writing
constexpr uint64_t kEarly = 10;  // number of milliseconds by which a timer may fire early
}  // namespace

usys_timer_ref reactor_timer_queue::schedule(uint64_t now, uint32_t delay, bool periodic,
                                             std::function<void()> handler) {
  const auto timer = make_counted<usys_timer>();
  timer->interval = periodic ? delay : 0;
  const platform::Lock guard(lock_);
  if (closed_) return timer;
  timer->handler = std::move(handler);
  entries_.emplace(now + delay, timer);
  return timer;
}

bool reactor_timer_queue::cancel(const usys_timer_ref& timer) {
  if (!timer) return false;
  // `dropped` is destroyed after the lock is released: the handler may hold the last reference to an object whose
  // destructor cancels timers, and so needs the lock.
  std::function<void()> dropped;
  const platform::Lock guard(lock_);
  dropped.swap(timer->handler);
  return static_cast<bool>(dropped);
}

void reactor_timer_queue::expire(uint64_t now) {
  std::vector<usys_timer_ref> fired;
  {
    const platform::Lock guard(lock_);
    if (entries_.empty() || entries_.begin()->first > now) return;
    const auto end = entries_.upper_bound(now + kEarly);
    std::vector<uint64_t> due;
    for (auto entry = entries_.begin(); entry != end; ++entry) {
      fired.push_back(entry->second);
      due.push_back(entry->first);
    }
    entries_.erase(entries_.begin(), end);
    for (size_t i = 0; i < fired.size(); ++i) {
      if (!fired[i]->interval || !fired[i]->handler) continue;
      // If this call is up to kEarly milliseconds late, the time until the timer's next call is shorter by the delay,
      // so that delays don't add up. An early call shortens that time in the same way.
      const uint64_t off = now > due[i] ? now - due[i] : due[i] - now;
      entries_.emplace(now + fired[i]->interval - std::min<uint64_t>(off <= kEarly ? off : 0, fired[i]->interval),
                       fired[i]);
    }
  }
  for (const usys_timer_ref& timer : fired) {
    std::function<void()> handler;
    {
      const platform::Lock guard(lock_);
      handler = timer->handler;
    }
    if (handler) handler();
  }
}

int reactor_timer_queue::wait(uint64_t now) {
  const platform::Lock guard(lock_);
  if (entries_.empty()) return -1;
  const uint64_t due = entries_.begin()->first;
  return due <= now ? 0 : static_cast<int>(std::min<uint64_t>(due - now, 60000));
}

void reactor_timer_queue::close() {
  std::vector<std::function<void()>> dropped;
  const platform::Lock guard(lock_);
  closed_ = true;
  // The timers may live on, since whoever scheduled one may keep a reference to it. The handlers are destroyed now,
  // since they may hold references to other objects.
  for (auto& [due, timer] : entries_) dropped.push_back(std::exchange(timer->handler, nullptr));
  entries_.clear();
}

void usys_reactor::run() {
  thread_ = std::this_thread::get_id();
  while (!stop_) {
    timers_.expire(platform::tick_ms());
    handle_events(run_tasks() ? 0 : timers_.wait(platform::tick_ms()));
  }
  // Closes all sockets. Each may call back into its owner, who may post tasks, schedule timers and close other sockets.
  for (;;) {
    usys_smartptr<usys_socket_handler> handler;
    {
      const platform::Lock guard(handler_lock_);
      if (handlers_.empty()) break;
      handler = handlers_.front();
    }
    handler->close();
    remove_handler(handler.get());
  }
  std::deque<std::function<void()>> dropped;
  {
    const platform::Lock guard(task_lock_);
    ended_ = true;
    dropped.swap(tasks_);
  }
  timers_.close();
}

void usys_reactor::terminate() {
  post_task([this] { stop_ = true; }, true);
}

void usys_reactor::register_handler(usys_smartptr<usys_socket_handler> handler) {
  {
    const platform::Lock guard(handler_lock_);
    if (std::find(handlers_.begin(), handlers_.end(), handler) != handlers_.end()) return;
    handlers_.push_back(std::move(handler));
  }
  notify();
}

bool usys_reactor::remove_handler(const usys_socket_handler* handler) {
  // `dropped` may be the last reference to the handler. It is destroyed after the lock is released, since the handler's
  // destructor may call a callback of the library's caller.
  usys_smartptr<usys_socket_handler> dropped;
  const platform::Lock guard(handler_lock_);
  const auto found = std::find_if(handlers_.begin(), handlers_.end(), [&](auto& h) { return h.get() == handler; });
  if (found == handlers_.end()) return false;
  dropped = *found;
  handlers_.erase(found);
  return true;
}

usys_timer_ref usys_reactor::schedule_timer(uint32_t delay, bool periodic, std::function<void()> handler) {
  usys_timer_ref timer = timers_.schedule(platform::tick_ms(), delay, periodic, std::move(handler));
  notify();
  return timer;
}

bool usys_reactor::cancel_timer(usys_timer_ref& timer) {
  const usys_timer_ref cancelled = std::exchange(timer, nullptr);
  return timers_.cancel(cancelled);
}

void usys_reactor::post_task(std::function<void()> task, bool run_inline) {
  if (run_inline && thread_ == std::this_thread::get_id()) return task();
  {
    const platform::Lock guard(task_lock_);
    if (ended_) return;
    tasks_.push_back(std::move(task));
    if (tasks_.size() > 1) return;  // the thread has been woken already for an earlier task
  }
  notify();
}

bool usys_reactor::run_tasks() {
  std::deque<std::function<void()>> taken;
  {
    const platform::Lock guard(task_lock_);
    taken.swap(tasks_);
  }
  for (auto& task : taken) {
    task();
    task = nullptr;  // the task is destroyed before the next one runs, with everything that it held
  }
  return !taken.empty();
}

int usys_reactor::handle_events(int milliseconds) {
  std::vector<pollfd> polled{{wake_.descriptor(), POLLIN, 0}};
  std::vector<usys_smartptr<usys_socket_handler>> watched{nullptr};
  {
    const platform::Lock guard(handler_lock_);
    int reading = 0, writing = 0;
    for (const auto& handler : handlers_) {
      short events = 0;
      if (reading < kWatched && handler->want_read()) events |= POLLIN, ++reading;
      if (writing < kWatched && handler->want_write()) events |= POLLOUT, ++writing;
      if (!events) continue;
      polled.push_back({handler->descriptor(), events, 0});
      watched.push_back(handler);
    }
  }
  if (poll(polled.data(), polled.size(), milliseconds) < 0) {
    if (errno != EINTR) {  // poll() may have failed for lack of memory; after a pause it may succeed
      USYS_LOG("poll: errno = %d", errno);
      platform::pause_ms(10);
    }
    return 0;
  }
  if (polled[0].revents) wake_.wait(0);
  int served = 0;
  for (size_t i = 1; i < polled.size(); ++i) {
    usys_socket_handler& handler = *watched[i];
    const short ready = polled[i].revents, troubled = ready & (POLLERR | POLLHUP);
    // A handler that was called before may have closed this one.
    const auto open = [&] { return handler.descriptor() == polled[i].fd; };
    if (!ready || !open()) continue;
    ++served;
    if (ready & POLLNVAL) {
      USYS_LOG("check_handle, bad sock, %p", static_cast<void*>(&handler));
      remove_handler(&handler);
      continue;
    }
    if (polled[i].events & POLLIN && (ready & POLLIN || troubled)) handler.handle_read();
    if (polled[i].events & POLLOUT && (ready & POLLOUT || troubled) && open()) handler.handle_write();
  }
  return served;
}

}  // namespace quorlan
