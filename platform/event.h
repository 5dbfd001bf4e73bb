// Events that threads can wait for, one or several at a time. They are built on eventfd and poll.
#pragma once
#include <cstdint>
#include <span>

namespace platform {

class Event {
 public:
  explicit Event(bool manual_reset, bool set = false);
  ~Event();
  Event(const Event&) = delete;
  Event& operator=(const Event&) = delete;
  void set();
  void reset();
  // Returns whether the event was set within this time; -1 waits without a limit. Then resets the event, unless it was
  // made with manual_reset.
  bool wait(int64_t milliseconds = -1);
  // Returns a file descriptor that is readable while the event is set, for callers that use poll themselves.
  int descriptor() const { return fd_; }

 private:
  friend int wait_any(std::span<Event* const>, int64_t);
  bool take();
  int fd_;
  bool manual_;
};

// Waits until one of the events is set. Returns the index of the first event that is set, or -1 on time-out. If several
// threads wait for an event without manual_reset, only one of them gets it.
int wait_any(std::span<Event* const> events, int64_t milliseconds = -1);

}  // namespace platform
