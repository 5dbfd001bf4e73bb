// Times as capture information and files have them.
#pragma once
#include <chrono>
#include <cstdint>
#include <string>

namespace morvessa {

// "2024-03-05T06:07:08", with or without a fraction. Empty for anything else.
std::string utc_from_local(const std::string& text);
std::string local_from_utc(const std::string& text);

// Units of 100 ns since 0001-01-01, as recordings count them.
constexpr int64_t kSecond = 10'000'000;
struct RecordTime {
  int64_t local = 0, utc = 0;
};
RecordTime record_time(std::chrono::system_clock::time_point);
std::string text_of_record_time(int64_t time);  // empty for times that can't be

}  // namespace morvessa
