// Makes a raw frame smaller after it has come.
#pragma once
#include <cstdint>

// Width or height after binning: even, so that the pattern of the colours stays.
constexpr int binned(int pixels, int factor) {
  return factor > 1 ? pixels / factor & ~1 : pixels;
}
// Adds up factor x factor samples (factor 2 to 4), in place; neither frame has row padding.
// mosaic: those of one colour, which stand two apart; else neighbours.
// depth: of the samples; above 8 they have 16 bits. average: else the sum, up to white.
void bin_frame(uint8_t* samples, int width, int height, int factor, bool mosaic, bool average, int depth);
