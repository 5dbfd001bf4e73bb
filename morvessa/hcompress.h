// The packing HCOMPRESS_1 of FITS tiles: a wavelet transform whose coefficients stand as planes of bits in quadtrees.
#pragma once
#include <cstdint>
#include <span>

namespace morvessa {

// False when the packed bytes do not give rows x columns samples. Both at least 4.
bool unpack_hcompress(std::span<const uint8_t> packed, int rows, int columns, std::span<double> out);

}  // namespace morvessa
