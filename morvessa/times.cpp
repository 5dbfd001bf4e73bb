#include "morvessa/times.h"

#include <ctime>

namespace morvessa {
namespace {

constexpr const char* kFormat = "%Y-%m-%dT%H:%M:%S";
constexpr int64_t kYear1970 = 621355968000000000;

std::string text_of(const tm& parts) {
  char text[32];
  return {text, strftime(text, sizeof text, kFormat, &parts)};
}

std::string converted(const std::string& text, time_t (*to_time)(tm*), tm* (*from_time)(const time_t*, tm*)) {
  tm parts{}, other{};
  const char* end = strptime(text.c_str(), kFormat, &parts);
  if (!end || (*end && *end != '.')) return {};
  parts.tm_isdst = -1;
  const time_t time = to_time(&parts);
  return time != -1 && from_time(&time, &other) ? text_of(other) : std::string();
}

}  // namespace

std::string utc_from_local(const std::string& text) {
  return converted(text, mktime, gmtime_r);
}
std::string local_from_utc(const std::string& text) {
  return converted(text, timegm, localtime_r);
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
  return gmtime_r(&seconds, &parts) && parts.tm_year < 1000 ? text_of(parts) : std::string();
}

}  // namespace morvessa
