// Writes the library's lines into the developers' log. No password gets there: logins in URLs and in "Authorization"
// lines are replaced here, whoever writes the line.
#pragma once
#include <cstdarg>
#include <string>

#include "platform/log.h"

namespace quorlan {

constexpr int kLogLevel = 2;  // level with which this library's lines go to the log (platform/log.h)

// Writes "[date time][thread] file(line): message" into the log. The message is cut to 4095 bytes. Use the macro
// USYS_LOG, which formats nothing while the log is off.
void usys_log_print(const char* file, int line, const char* format, ...) __attribute__((format(printf, 3, 4)));
void usys_log_print(const char* file, int line, const char* format, va_list arguments);
std::string without_secrets(std::string_view text);

}  // namespace quorlan

#define USYS_LOG(...) \
  (platform::log_level() >= quorlan::kLogLevel ? quorlan::usys_log_print(__FILE__, __LINE__, __VA_ARGS__) : void())
