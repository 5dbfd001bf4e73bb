// IPv4 addresses, as numbers in host order, and the text that goes with them.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quorlan {

// Exactly four parts of 0 to 255 without leading zeros, or nothing.
std::optional<uint32_t> usys_parse_ipv4(std::string_view text);
std::string ipv4_text(uint32_t address);

// The machine's own addresses without loopback. The environment variable QUORLAN_LOCAL_IPV4 ("127.0.0.1" or several
// with commas) replaces the list: it alone then decides where the library looks for cameras.
std::vector<uint32_t> usys_get_ipv4_list();

// Skips what is not a letter of the alphabet; nothing when the end is not whole groups or properly padded.
std::optional<std::vector<uint8_t>> usys_base64_decode(std::string_view text);

}  // namespace quorlan
