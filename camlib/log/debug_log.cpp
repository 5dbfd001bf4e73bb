#include "camlib/log/debug_log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <exception>
#include <string>

#include "platform/log.h"

namespace {
std::atomic<int> g_level{0};
}

void put_debug_level(int level) {
  g_level = level;
}
int debug_level() {
  return g_level;
}

void debug_log(int level, const char* format, ...) {
  if (level > g_level && level > platform::log_level()) return;
  char text[256];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  try {
    platform::log_line(0, std::string("zentrix: ") + text);
  } catch (const std::exception&) {  // if there is no memory for writing the line, the line is lost
  }
}
