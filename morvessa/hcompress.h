// Unpacks FITS tiles of the type HCOMPRESS_1: a wavelet transform, whose coefficients are stored as planes of bits in
// quadtrees.
#pragma once
#include <cstdint>
#include <span>

namespace morvessa {

// Returns false if the packed bytes don't give rows x columns samples. Both numbers must be at least 4.
bool unpack_hcompress(std::span<const uint8_t> packed, int rows, int columns, std::span<double> out);

}  // namespace morvessa
