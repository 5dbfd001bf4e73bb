// bzip2 streams, packed here and unpacked from outside.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace platform {

// One whole stream with nothing behind it that unpacks to at most `limit` bytes; else nothing.
std::optional<std::vector<uint8_t>> unpack_bzip2(std::span<const uint8_t> packed, size_t limit);
// Into exactly this space: true only when the stream fills it to the last byte.
bool unpack_bzip2_into(std::span<const uint8_t> packed, std::span<uint8_t> out);
std::vector<uint8_t> pack_bzip2(std::span<const uint8_t> data, int level = 9);

}  // namespace platform
