// Converts colours from red, green and blue bytes to HLS or HSI and back, in double precision.
#pragma once
#include <cstdint>

namespace bitmap {

// Hue is in degrees, or -1 for greys; the other values are 0..1.
struct Hls {
  double hue, lightness, saturation;
};
struct Hsi {
  double hue, saturation, intensity;
};
Hls rgb_to_hls(const uint8_t* bgr);
void hls_to_rgb(const Hls& colour, uint8_t* bgr);
Hsi rgb_to_hsi(const uint8_t* bgr);
void hsi_to_rgb(const Hsi& colour, uint8_t* bgr);

}  // namespace bitmap
