#include "platform/event.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <system_error>
#include <vector>

#include "platform/clock.h"

namespace platform {

Event::Event(bool manual_reset, bool set)
    : fd_(eventfd(set ? 1 : 0, EFD_CLOEXEC | EFD_NONBLOCK)), manual_(manual_reset) {
  if (fd_ < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
}

Event::~Event() {
  close(fd_);
}

void Event::set() {
  const uint64_t one = 1;
  // write() fails only if the counter is full, and then the event is set already.
  [[maybe_unused]] const auto n = write(fd_, &one, sizeof one);
}

void Event::reset() {
  uint64_t value;
  [[maybe_unused]] const auto n = read(fd_, &value, sizeof value);
}

bool Event::take() {
  if (manual_) return true;
  uint64_t value;
  return read(fd_, &value, sizeof value) == sizeof value;
}

bool Event::wait(int64_t milliseconds) {
  Event* const self = this;
  return wait_any({&self, 1}, milliseconds) == 0;
}

int wait_any(std::span<Event* const> events, int64_t milliseconds) {
  std::array<pollfd, 8> few;
  std::vector<pollfd> many;
  pollfd* fds = few.data();
  if (events.size() > few.size()) {
    many.resize(events.size());
    fds = many.data();
  }
  for (size_t i = 0; i < events.size(); ++i) fds[i] = {events[i]->fd_, POLLIN, 0};
  const uint64_t end = milliseconds < 0 ? UINT64_MAX : tick_ms() + static_cast<uint64_t>(milliseconds);
  for (;;) {
    int wait = -1;
    if (milliseconds >= 0) {
      const uint64_t now = tick_ms();
      wait = now >= end ? 0 : static_cast<int>(std::min<uint64_t>(end - now, 1u << 30));
    }
    const int ready = poll(fds, events.size(), wait);
    if (ready > 0) {
      for (size_t i = 0; i < events.size(); ++i) {
        // Another thread may have taken this event meanwhile. Then look at the next event.
        if ((fds[i].revents & POLLIN) && events[i]->take()) return static_cast<int>(i);
      }
    } else if (ready < 0 && errno != EINTR) {
      throw std::system_error(errno, std::generic_category(), "poll");
    }
    if (milliseconds >= 0 && tick_ms() >= end) return -1;
  }
}

}  // namespace platform
