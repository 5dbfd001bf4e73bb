// Events on which threads can wait, also on several events at a time. They are built on eventfd and poll.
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
  // -1 waits without a limit. The event is reset, unless it was made with manual_reset.
  bool wait(int64_t milliseconds = -1);
  // Returns a file descriptor that is readable while the event is set, for callers that use poll themselves.
  int descriptor() const { return fd_; }

 private:
  friend int wait_any(std::span<Event* const>, int64_t);
  bool take();
  int fd_;
  bool manual_;
};

// Returns the index of the first event that is set, or -1 on time-out. Only one waiting thread takes an event without
// manual reset.
int wait_any(std::span<Event* const> events, int64_t milliseconds = -1);

}  // namespace platform
