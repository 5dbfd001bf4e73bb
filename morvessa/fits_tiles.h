// Images that a FITS file keeps in tiles, each packed on its own.
// All but one direction of one method is code of our own: the usual library writes outside its buffers when such a file
// is damaged or its noise doesn't get smaller by packing, and may never come back.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace morvessa {

enum class TilePacking { Rice, Gzip, GzipShuffled, Hcompress };

struct TileFormat {
  TilePacking packing = TilePacking::Rice;
  int bitpix = 8;       // of a sample as the image tells it: 8, 16, 32, -32 or -64
  bool scaled = false;  // floats kept as whole numbers
  int rice_bytes = 4, rice_block = 32;
};

// One tile of width x height samples; `out` has as many. False when the packed bytes do not give exactly these.
bool unpack_tile(const TileFormat& format, std::span<const uint8_t> packed, int width, int height,
                 std::span<double> out);

// Samples of 8 or 16 bits; as Gzip also the bits of floats. Empty: no memory. For Hcompress both sides are at least 4.
std::vector<uint8_t> pack_tile(const TileFormat& format, std::span<const int> samples, int width, int height);

}  // namespace morvessa
