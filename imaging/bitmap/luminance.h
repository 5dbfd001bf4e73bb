// The brightness of a colour, 0 to 255, with three sets of weights. All sums are whole numbers, so the luminance of a
// grey is exactly that grey.
#pragma once
#include <cstdint>

namespace bitmap {

// These weights are for turning pictures grey, for thresholds, and for the heights in a relief.
constexpr int luminance_in_hundredths(int blue, int green, int red) {
  return 30 * red + 59 * green + 11 * blue;
}
constexpr int luminance(int blue, int green, int red) {
  return luminance_in_hundredths(blue, green, red) / 100;
}
constexpr int luminance(const uint8_t* bgr) {
  return luminance(bgr[0], bgr[1], bgr[2]);
}

// These weights are those of television. They serve equalization, the line profile and the colour composite.
constexpr int luma_in_thousandths(int blue, int green, int red) {
  return 299 * red + 587 * green + 114 * blue;
}

// These weights serve the histogram. Red counts for more than in the other two sets.
constexpr int luminosity(int blue, int green, int red) {
  return (36 * red + 53 * green + 11 * blue) / 100;
}

}  // namespace bitmap
