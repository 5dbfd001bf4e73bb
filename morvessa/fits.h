// What reader and writer of FITS files share.
#pragma once
#include <algorithm>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "platform/text.h"

namespace morvessa {

inline constexpr size_t kFitsBlock = 2880, kFitsCard = 80;
// The suite's own: what black and white stand for, in the unit of the samples that there were.
inline constexpr const char *kBlackKey = "LEVEL0", *kWhiteKey = "LEVEL255";
// The brightest sample, where some lie outside of these. While it is true, nobody has changed the samples.
inline constexpr const char* kMostKey = "LEVELMAX";
inline constexpr const char* kColoursKey = "COLORS";  // of a mosaic: see colours_text
inline constexpr const char* kTonedKey = "TONED";     // CaptureInfo::toned

// What stands in a card behind "= ", up to the comment.
inline std::optional<double> fits_number(std::string_view value) {
  std::string plain(value.substr(0, value.find('/')));
  std::ranges::replace(plain, 'D', 'E');
  return platform::parse_number(plain);
}

}  // namespace morvessa
