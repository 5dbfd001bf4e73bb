// Reads the user's settings for the capture information in image files, and parses latitudes and longitudes.
#include <algorithm>
#include <string>

#include "morvessa/morvessa.h"
#include "platform/settings.h"
#include "platform/text.h"

namespace {

constexpr MetadataKey kKeys[] = {
    {"datetimeorg", false, false}, {"datetimedig", false, false}, {"model", false, false},
    {"sn", false, false},          {"exptime", false, false},     {"copyright", true, false},
    {"observer", true, false},     {"comment", true, false},      {"description", true, false},
    {"latitude", true, false},     {"longitude", true, false},    {"xbinning", false, false},
    {"object", false, true},       {"imagetype", false, true},    {"ccdtemp", false, true},
};

const MetadataKey* find_key(std::string_view name) {
  const auto* key =
      std::find_if(std::begin(kKeys), std::end(kKeys), [&](const MetadataKey& k) { return name == k.name; });
  return key == std::end(kKeys) ? nullptr : key;
}

// Removes `token` from the front of the text, with the blanks around it. Returns false if the text doesn't begin with
// it.
bool take(std::string_view& text, std::string_view token) {
  const std::string_view rest = platform::trim(text);
  if (!rest.starts_with(token)) return false;
  text = platform::trim(rest.substr(token.size()));
  return true;
}

}  // namespace

std::span<const MetadataKey> metadata_keys() {
  return kKeys;
}

bool metadata_key_enabled(const platform::SettingsKey& section, std::string_view key) {
  return find_key(key) && section.dword(key).value_or(1) != 0;
}

std::string metadata_key_text(const platform::SettingsKey& section, std::string_view key) {
  const MetadataKey* row = find_key(key);
  return row && row->has_text ? section.text(std::string(key) + ".text").value_or("") : std::string();
}

bool parse_coordinate(std::string_view text, double& out, bool latitude) {
  text = platform::trim(text);
  double sign = 1;
  const bool has_sign = text.starts_with('-') || text.starts_with('+');
  if (has_sign) {
    if (text[0] == '-') sign = -1;
    text.remove_prefix(1);
  }
  const std::string_view letters = latitude ? "NnSs" : "EeWw";
  if (!text.empty() && letters.find(text.back()) != std::string_view::npos) {
    if (has_sign) return false;
    if (letters.find(text.back()) >= 2) sign = -1;
    text = platform::trim(text.substr(0, text.size() - 1));
  }

  // The numbers are degrees, minutes and seconds. Only the last one may have a fraction.
  constexpr std::string_view kMarks[] = {"\u00B0", "'", "\""};
  constexpr double kWeight[] = {1, 60, 3600};
  double value = 0;
  bool closed = false;  // set after a fraction, since no further number may follow it
  for (int i = 0; i < 3 && !(i > 0 && text.empty()); ++i) {
    const size_t end = std::min(text.find_first_not_of("0123456789."), text.size());
    const std::string_view digits = text.substr(0, end);
    const auto number = end > 0 && digits.front() != '.' ? platform::parse_number(digits) : std::nullopt;
    if (!number || closed || (i > 0 && *number >= 60)) return false;
    value += *number / kWeight[i];
    closed = digits.find('.') != std::string_view::npos;
    text.remove_prefix(end);
    const bool blank = text.starts_with(' ') || text.starts_with('\t');
    if (take(text, kMarks[i])) continue;
    if (i < 2 && take(text, ":")) {
      if (text.empty()) return false;
      continue;
    }
    text = platform::trim(text);
    if (!text.empty() && !blank) return false;
  }
  if (!text.empty() || value > (latitude ? 90 : 180)) return false;
  out = sign * value;
  return true;
}
