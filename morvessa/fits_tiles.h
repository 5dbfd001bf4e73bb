// Packs and unpacks images that a FITS file keeps in tiles, each packed separately. The usual library for such files
// (fitsio.h) is used only to pack with HCOMPRESS. All other code is our own: with a damaged file, or with noise that
// packing doesn't make smaller, that library writes outside its buffers or never returns.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace morvessa {

enum class TilePacking { Rice, Gzip, GzipShuffled, Hcompress };

struct TileFormat {
  TilePacking packing = TilePacking::Rice;
  int bitpix = 8;       // the type of the image's samples, as in its header: 8, 16, 32, -32 or -64
  bool scaled = false;  // whether the samples are floats that are stored as scaled whole numbers
  int rice_bytes = 4, rice_block = 32;
};

// Unpacks a tile into width x height samples. Returns false if the packed bytes give another number of samples.
bool unpack_tile(const TileFormat& format, std::span<const uint8_t> packed, int width, int height,
                 std::span<double> out);

// Packs a tile of samples with 8 or 16 bits. Gzip also takes samples with 32 bits, which may be the bits of floats. For
// Hcompress both sides must be at least 4. Returns nothing if there is no memory.
std::vector<uint8_t> pack_tile(const TileFormat& format, std::span<const int> samples, int width, int height);

}  // namespace morvessa
