#include "netcam/usys/usys_log.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "platform/text.h"

namespace quorlan {

std::string without_secrets(std::string_view text) {
  constexpr std::string_view kHeader = "authorization:", kBlank = " \t\r\n";
  std::string out;
  const std::string lower = platform::lower_case(text);
  for (size_t at = 0; at < text.size();) {
    const size_t end = std::min(text.find_first_of(kBlank, at), text.size());
    std::string_view word = text.substr(at, end - at);
    if (const size_t header = lower.find(kHeader, at); header < end) {  // replaces the rest of the line by ***
      out.append(text.substr(at, header + kHeader.size() - at)).append(" ***");
      at = std::min(text.find_first_of("\r\n", header), text.size());
      continue;
    }
    // Replaces everything between "://" and the last "@" of a URL by ***, since a password may contain any character.
    if (const size_t url = word.find("://"), login = word.rfind('@'); url < login && login != std::string_view::npos) {
      out.append(word.substr(0, url + 3)).append("***");
      word.remove_prefix(login);
    }
    // Replaces everything behind a "?", and in a path also everything behind a "=", since some cameras expect the login
    // there.
    const size_t value = word.find_first_of(word.find('/') == std::string_view::npos ? "?" : "?=");
    out.append(word.substr(0, value));
    if (value != std::string_view::npos) out.append(1, word[value]).append("***");
    at = std::min(text.find_first_not_of(kBlank, end), text.size());
    out.append(text.substr(end, at - end));
  }
  return out;
}

void usys_log_print(const char* file, int line, const char* format, va_list arguments) {
  if (platform::log_level() < kLogLevel) return;
  char message[4096], when[32], head[256];
  vsnprintf(message, sizeof message, format, arguments);
  const time_t now = time(nullptr);
  tm local{};
  localtime_r(&now, &local);
  strftime(when, sizeof when, "[%y-%m-%d %H:%M:%S]", &local);
  const char* slash = strrchr(file, '/');
  snprintf(head, sizeof head, "%s[%u] %s(%d): ", when, static_cast<unsigned>(gettid()), slash ? slash + 1 : file, line);
  platform::log_line(kLogLevel, head + without_secrets(message));
}

void usys_log_print(const char* file, int line, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  usys_log_print(file, line, format, arguments);
  va_end(arguments);
}

}  // namespace quorlan
