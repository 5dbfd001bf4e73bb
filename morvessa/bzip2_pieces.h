// Large data as bzip2 streams of equal pieces, packed and unpacked side by side.
#pragma once
#include <cstdint>
#include <span>

#include "morvessa/codecs.h"

namespace morvessa {

// uint32 count, as many uint32 packed lengths, then the streams, each of 900000 bytes of data, the last of the rest.
Bytes pack_pieces(std::span<const uint8_t> data);  // empty: no memory
// Into exactly this space. False when anything about the pieces does not fit it.
bool unpack_pieces(std::span<const uint8_t> packed, std::span<uint8_t> out);

}  // namespace morvessa
