// Texts below Qt: UTF-8 in std::string, UTF-16 in records and at the camera libraries' boundary. Locale plays no part.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace platform {

std::string to_utf8(std::u16string_view);              // lone surrogates become U+FFFD
std::u16string to_utf16(std::string_view);             // wrong bytes become U+FFFD
std::u16string_view until_zero(std::u16string_view);   // a record's text up to its first zero
std::optional<double> parse_number(std::string_view);  // the whole text without blanks around it, decimal point, finite
std::optional<int64_t> parse_integer(std::string_view);
std::string_view trim(std::string_view);
std::string lower_case(std::string_view);            // ASCII only
bool same_text(std::string_view, std::string_view);  // ASCII letters without regard to case

}  // namespace platform
