// Packs data as bzip2 streams, and unpacks bzip2 streams, which may be damaged.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace platform {

// Unpacks one whole stream into `out`. Returns true only if the stream fills `out` to the last byte and nothing follows
// it.
bool unpack_bzip2_into(std::span<const uint8_t> packed, std::span<uint8_t> out);
std::vector<uint8_t> pack_bzip2(std::span<const uint8_t> data, int level = 9);

}  // namespace platform
