// The library's lines in the developer's log. No password gets there: logins in URLs and "Authorization" lines are
// blanked here, for all callers.
#pragma once
#include <cstdarg>
#include <string>

#include "platform/log.h"

namespace quorlan {

constexpr int kLogLevel = 2;  // of platform/log.h

// "[date time][thread] file(line): message", the message cut to 4095 bytes. Use the macro: it formats nothing while
// the log is off.
void usys_log_print(const char* file, int line, const char* format, ...) __attribute__((format(printf, 3, 4)));
void usys_log_print(const char* file, int line, const char* format, va_list arguments);
std::string without_secrets(std::string_view text);

}  // namespace quorlan

#define USYS_LOG(...) \
  (platform::log_level() >= quorlan::kLogLevel ? quorlan::usys_log_print(__FILE__, __LINE__, __VA_ARGS__) : void())
