// The reactor is the thread that serves the library's sockets, timers and posted tasks. Functions that run on this
// thread need no locks against each other, and must not block.
#pragma once
#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <thread>
#include <vector>

#include "netcam/usys/usys_smartptr.h"
#include "platform/event.h"
#include "platform/mutex.h"

namespace quorlan {

// A socket that the reactor watches. A socket that is connecting becomes writable when it has succeeded, and also when
// it has failed.
class usys_socket_handler : public virtual usys_smartptr_mtbase {
 public:
  int descriptor() const { return socket_; }  // returns -1 while the socket is not open
  virtual bool want_read() = 0;
  virtual bool want_write() = 0;
  virtual void handle_read() = 0;
  virtual void handle_write() = 0;
  virtual void close() = 0;  // closes the socket; the reactor calls this, too, when it ends

 protected:
  int socket_ = -1;
};

// A scheduled call. Whoever has scheduled it can keep this object to cancel the call later.
struct usys_timer : usys_smartptr_mtbase {
  uint32_t interval = 0;          // milliseconds between two calls, or 0 if the handler is called only once
  std::function<void()> handler;  // the function to call; empty once the timer is cancelled
};
using usys_timer_ref = usys_smartptr<usys_timer>;

// The timers of a reactor. `now` is the present time in milliseconds, which the caller reads from its clock.
class reactor_timer_queue {
 public:
  usys_timer_ref schedule(uint64_t now, uint32_t delay, bool periodic, std::function<void()> handler);
  bool cancel(const usys_timer_ref&);  // returns false if the timer was already cancelled
  // Calls the handlers of the timers that are due, in the order of their times. Timers with the same time are called in
  // the order in which they were scheduled. If at least one timer is due, those that are due within 10 ms are called as
  // well.
  void expire(uint64_t now);
  int wait(uint64_t now);  // returns the milliseconds until the next timer is due, or -1 if there is none
  void close();            // drops all timers; no timer can be scheduled afterwards

 private:
  platform::Mutex lock_;
  bool closed_ GUARDED_BY(lock_) = false;
  std::multimap<uint64_t, usys_timer_ref> entries_ GUARDED_BY(lock_);  // the timers by the time at which they are due
};

// Serves sockets, timers and tasks on the thread that calls run(). Any thread may call the other functions.
class usys_reactor : public usys_smartptr_mtbase {
 public:
  // Serves sockets, timers and tasks until terminate() is called. Then closes every socket, and drops all timers and
  // tasks. New ones are ignored afterwards.
  void run();
  void terminate();

  void register_handler(usys_smartptr<usys_socket_handler>);  // registering a handler a second time has no effect
  bool remove_handler(const usys_socket_handler*);            // returns false if the handler is not registered
  usys_timer_ref schedule_timer(uint32_t delay, bool periodic, std::function<void()> handler);
  // Cancels the timer and clears the reference; a handler that is running now runs to its end.
  bool cancel_timer(usys_timer_ref&);
  // Runs a task on the reactor's thread. Tasks run in the order in which they were posted. With `run_inline` a task
  // runs at once if the caller is already on this thread.
  void post_task(std::function<void()> task, bool run_inline = false);
  void notify() { wake_.set(); }  // wakes the thread, which then asks all sockets again whether they want to write

  // Waits until a socket is ready, but no longer than this many milliseconds, or without a limit if the number is -1.
  // Serves the sockets that are ready, and returns their number.
  int handle_events(int milliseconds);

 private:
  bool run_tasks();

  std::atomic<bool> stop_ = false;
  std::atomic<std::thread::id> thread_{};
  platform::Event wake_{false};
  reactor_timer_queue timers_;
  platform::Mutex task_lock_, handler_lock_;
  bool ended_ GUARDED_BY(task_lock_) = false;
  std::deque<std::function<void()>> tasks_ GUARDED_BY(task_lock_);
  // The handlers in the order in which they were registered.
  std::vector<usys_smartptr<usys_socket_handler>> handlers_ GUARDED_BY(handler_lock_);
};

}  // namespace quorlan
