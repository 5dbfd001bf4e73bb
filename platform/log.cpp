#include "platform/log.h"

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <string>

namespace platform {
namespace {
std::atomic<int>& level() {
  static std::atomic<int> value = [] {
    const char* text = getenv("PLATFORM_LOG");
    return text && *text >= '0' && *text <= '9' ? *text - '0' : 0;
  }();
  return value;
}
}  // namespace

void set_log_level(int value) {
  level() = value;
}
int log_level() {
  return level();
}

void log_line(int at, std::string_view line) {
  if (at > log_level()) return;
  std::string text(line);
  if (text.empty() || text.back() != '\n') text += '\n';
  // a single call, so that lines of several threads don't mix
  [[maybe_unused]] const auto n = write(2, text.data(), text.size());
}

}  // namespace platform
