// What reader and writer of FITS files share.
#pragma once
#include <cstddef>

namespace morvessa {

inline constexpr size_t kFitsBlock = 2880, kFitsCard = 80;
// The suite's own: what black and white stand for, in the unit of the samples that there were.
inline constexpr const char *kBlackKey = "LEVEL0", *kWhiteKey = "LEVEL255";
inline constexpr const char* kColoursKey = "COLORS";  // of a mosaic: see colours_text

}  // namespace morvessa
