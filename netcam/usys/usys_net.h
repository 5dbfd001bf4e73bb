// Functions for IPv4 addresses, as numbers in host byte order and as texts, and for base64.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace quorlan {

// Returns the address in host byte order, or nothing for a wrong text. The text must have exactly four numbers from 0
// to 255 without leading zeros.
std::optional<uint32_t> usys_parse_ipv4(std::string_view text);
std::string ipv4_text(uint32_t address);

// Returns the machine's own addresses without loopback. The environment variable QUORLAN_LOCAL_IPV4 ("127.0.0.1", or
// several addresses with commas) replaces this list, and so decides where the library looks for cameras.
std::vector<uint32_t> usys_get_ipv4_list();

// Returns the decoded bytes. Characters that base64 doesn't use are skipped. Returns nothing if the last group of four
// characters is neither complete nor padded.
std::optional<std::vector<uint8_t>> usys_base64_decode(std::string_view text);

}  // namespace quorlan
