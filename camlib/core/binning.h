// Binning in the library, which makes raw frames smaller after they have come from the camera.
#pragma once
#include <cstdint>

// Returns a width or height after binning. A binned size is even, since a cell of the colour pattern has 2 x 2 samples.
constexpr int binned(int pixels, int factor) {
  return factor > 1 ? pixels / factor & ~1 : pixels;
}
// Replaces every factor x factor samples (factor is 2 to 4) by one, in place. If `mosaic` is true, these samples have
// the same colour and stand two apart; otherwise they are neighbours. If `average` is true, the result is their
// average, otherwise their sum, limited to white. `depth` is the number of bits of a sample; above 8, samples are
// stored in 16 bits. Rows have no padding, neither in the given frame nor in the binned one.
void bin_frame(uint8_t* samples, int width, int height, int factor, bool mosaic, bool average, int depth);
