#include "morvessa/times.h"

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <optional>

#include "morvessa/morvessa.h"

namespace morvessa {
namespace {

constexpr const char* kFormat = "%Y-%m-%dT%H:%M:%S";
constexpr int64_t kYear1970 = 621355968000000000;

std::string text_of(const tm& parts) {
  char text[32];
  return {text, strftime(text, sizeof text, kFormat, &parts)};
}

std::string with_fraction(std::string seconds, const std::string& fraction) {
  return fraction.empty() ? seconds : seconds + '.' + fraction;
}

std::string offset_text(long seconds) {
  char text[16];
  const long minutes = std::abs(seconds) / 60;
  return {text, static_cast<size_t>(
                    snprintf(text, sizeof text, "%c%02ld:%02ld", seconds < 0 ? '-' : '+', minutes / 60, minutes % 60))};
}

std::string local_text(time_t time, const std::string& fraction) {
  tm parts{};
  return localtime_r(&time, &parts) ? with_fraction(text_of(parts), fraction) + offset_text(parts.tm_gmtoff)
                                    : std::string();
}

// Returns the time that a date stands for. A date without an offset counts as local time if `local` is set, or else as
// UTC.
std::optional<time_t> time_of(const DateParts& date, bool local) {
  tm parts{}, zone{};
  if (!strptime(date.seconds.c_str(), kFormat, &parts)) return {};
  if (!local || !date.offset.empty()) {
    strptime(date.offset.c_str(), "%z", &zone);
    return timegm(&parts) - zone.tm_gmtoff;
  }
  parts.tm_isdst = -1;
  const time_t time = mktime(&parts);
  return time == -1 ? std::nullopt : std::optional(time);
}

}  // namespace

DateParts date_parts(const std::string& text) {
  tm parts{};
  const char* end = strptime(text.c_str(), kFormat, &parts);
  if (!end) return {};
  DateParts date{.seconds = text_of(parts)};
  if (*end == '.') {
    for (++end; *end >= '0' && *end <= '9'; ++end) date.fraction += *end;
  }
  if (!*end) return date;
  end = strptime(end, "%z", &parts);
  if (!end || *end) return {};
  date.offset = offset_text(parts.tm_gmtoff);
  return date;
}

std::string utc_from_local(const std::string& text) {
  const DateParts date = date_parts(text);
  const auto time = time_of(date, true);
  tm parts{};
  return time && gmtime_r(&*time, &parts) ? with_fraction(text_of(parts), date.fraction) : std::string();
}

std::string local_from_utc(const std::string& text) {
  const DateParts date = date_parts(text);
  const auto time = time_of(date, false);
  return time ? local_text(*time, date.fraction) : std::string();
}

RecordTime record_time(std::chrono::system_clock::time_point time) {
  using Ticks = std::chrono::duration<int64_t, std::ratio<1, kSecond>>;
  const int64_t ticks = std::chrono::duration_cast<Ticks>(time.time_since_epoch()).count();
  const time_t seconds = std::chrono::system_clock::to_time_t(time);
  tm parts{};
  localtime_r(&seconds, &parts);
  return {ticks + kYear1970 + parts.tm_gmtoff * kSecond, ticks + kYear1970};
}

std::string text_of_record_time(int64_t time) {
  if (time < kYear1970) return {};
  const time_t seconds = (time - kYear1970) / kSecond;
  tm parts{};
  if (!gmtime_r(&seconds, &parts) || parts.tm_year >= 1000) return {};
  return with_fraction(text_of(parts), std::to_string(1000 + time % kSecond * 1000 / kSecond).substr(1));
}

}  // namespace morvessa

std::string capture_date(std::chrono::system_clock::time_point time) {
  if (time == std::chrono::system_clock::time_point()) return {};
  const auto milliseconds = std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch()).count();
  char fraction[8];
  snprintf(fraction, sizeof fraction, "%03d", static_cast<int>((milliseconds % 1000 + 1000) % 1000));
  return morvessa::local_text(std::chrono::system_clock::to_time_t(std::chrono::floor<std::chrono::seconds>(time)),
                              fraction);
}
