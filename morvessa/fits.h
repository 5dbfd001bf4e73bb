// Sizes, words and numbers of FITS headers, for the reader and the writer.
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
// In the suite's raw frames, these keys tell which samples stand for black and white.
inline constexpr const char *kBlackKey = "LEVEL0", *kWhiteKey = "LEVEL255";
inline constexpr std::string_view kPercent = " / percent";  // the comment that follows the number of a gain

// Returns the number in a card, from the text after "= ".
inline std::optional<double> fits_number(std::string_view value) {
  std::string plain(value.substr(0, value.find('/')));
  std::ranges::replace(plain, 'D', 'E');
  return platform::parse_number(plain);
}

void put_seconds(double seconds, CaptureInfo&);  // sets the exposure as exactly as the fields allow
std::string info_cards(const CaptureInfo&);      // returns the header's cards about how the picture was taken

}  // namespace morvessa
