// The file of a recorded series: a header of 178 bytes, the frames, and a time for each frame.
#pragma once
#include <string_view>

namespace morvessa {

inline constexpr std::string_view kSerSignature = "\x4C\x55\x43\x41\x4D\x2D\x52\x45\x43\x4F\x52\x44\x45\x52";
inline constexpr size_t kSerHeader = 178, kSerText = 40;
inline constexpr size_t kSerCountAt = 38, kSerTimesAt = 162;
enum SerColour { kSerMono = 0, kSerMosaic = 8, kSerRgb = 100, kSerBgr = 101 };
// The mosaics for which the values kSerMosaic + 0, 1, 2 and 3 stand.
inline constexpr std::string_view kSerMosaics[] = {"RGGB", "GRBG", "GBRG", "BGGR"};

}  // namespace morvessa
