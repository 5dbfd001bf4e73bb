// Sizes, words and numbers of FITS headers, for reader and writer.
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
// Of raw frames: their samples of black and white.
inline constexpr const char *kBlackKey = "LEVEL0", *kWhiteKey = "LEVEL255";
inline constexpr std::string_view kPercent = " / percent";  // behind a gain

// The number in a card, from the text behind "= ".
inline std::optional<double> fits_number(std::string_view value) {
  std::string plain(value.substr(0, value.find('/')));
  std::ranges::replace(plain, 'D', 'E');
  return platform::parse_number(plain);
}

void put_seconds(double seconds, CaptureInfo&);  // the exposure, in fractions for which there is room
std::string info_cards(const CaptureInfo&);      // how a picture was taken, as its header tells it

}  // namespace morvessa
