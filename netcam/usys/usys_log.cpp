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
    const size_t header = lower.find(kHeader, at), url = text.find("://", at);
    if (header == std::string::npos && url == std::string_view::npos) return out.append(text.substr(at));
    if (header < url) {  // the rest of the line
      out.append(text.substr(at, header + kHeader.size() - at)).append(" ***");
      at = std::min(text.find_first_of("\r\n", header), text.size());
      continue;
    }
    // Everything up to the last "@" of the URL, whatever the password is made of, and a query, where some cameras want
    // the login.
    const size_t start = url + 3, end = std::min(text.find_first_of(kBlank, start), text.size());
    out.append(text.substr(at, start - at));
    std::string_view rest = text.substr(start, end - start);
    if (const size_t login = rest.rfind('@'); login != std::string_view::npos) {
      out.append("***");
      rest.remove_prefix(login);
    }
    const size_t query = rest.find('?');
    out.append(rest.substr(0, query)).append(query == std::string_view::npos ? "" : "?***");
    at = end;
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
