// Constants and functions that the reader and the writer of FITS files share.
#pragma once
#include <algorithm>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "morvessa/morvessa.h"
#include "platform/text.h"

namespace morvessa {

inline constexpr size_t kFitsBlock = 2880, kFitsCard = 80;
// Under these keys, the suite's raw frames note the sample values that stand for black and white.
inline constexpr const char *kBlackKey = "LEVEL0", *kWhiteKey = "LEVEL255";
// Stands behind the number in a GAIN card, and tells that the gain is in percent.
inline constexpr std::string_view kPercent = " / percent";

// Returns the number in a card, from the text after "= ".
inline std::optional<double> fits_number(std::string_view value) {
  std::string plain(value.substr(0, value.find('/')));
  std::ranges::replace(plain, 'D', 'E');
  return platform::parse_number(plain);
}

void put_seconds(double seconds, CaptureInfo&);  // sets the exposure as exactly as the fields allow
std::string info_cards(const CaptureInfo&);      // returns the header's cards about how the picture was taken

}  // namespace morvessa
