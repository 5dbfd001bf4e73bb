// bzip2 streams, packed here and unpacked from outside.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace platform {

// One whole stream with nothing behind it, into exactly this space: true only when it fills it to the last byte.
bool unpack_bzip2_into(std::span<const uint8_t> packed, std::span<uint8_t> out);
std::vector<uint8_t> pack_bzip2(std::span<const uint8_t> data, int level = 9);

}  // namespace platform
