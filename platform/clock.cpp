#include "platform/clock.h"

#include <chrono>
#include <thread>

namespace platform {

uint64_t tick_us() {
  return static_cast<uint64_t>(
      std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now().time_since_epoch())
          .count());
}
uint64_t tick_ms() {
  return tick_us() / 1000;
}
void pause_ms(uint32_t milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

}  // namespace platform
