#include "netcam/usys/usys_net.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

#include <cstdlib>

#include "netcam/usys/usys_log.h"
#include "platform/text.h"

namespace quorlan {

std::optional<uint32_t> usys_parse_ipv4(std::string_view text) {
  uint32_t address = 0;
  for (int part = 0; part < 4; ++part) {
    size_t digits = 0;
    uint32_t value = 0;
    while (digits < text.size() && digits < 4 && text[digits] >= '0' && text[digits] <= '9') {
      value = value * 10 + static_cast<uint32_t>(text[digits++] - '0');
    }
    if (digits == 0 || value > 255 || (digits > 1 && text[0] == '0')) return {};
    text.remove_prefix(digits);
    if (part < 3) {
      if (text.empty() || text[0] != '.') return {};
      text.remove_prefix(1);
    }
    address = address << 8 | value;
  }
  return text.empty() ? std::optional(address) : std::nullopt;
}

std::string ipv4_text(uint32_t address) {
  return std::to_string(address >> 24) + '.' + std::to_string(address >> 16 & 255) + '.' +
         std::to_string(address >> 8 & 255) + '.' + std::to_string(address & 255);
}

std::vector<uint32_t> usys_get_ipv4_list() {
  std::vector<uint32_t> list;
  if (const char* given = getenv("QUORLAN_LOCAL_IPV4")) {
    for (std::string_view rest = given; !rest.empty();) {
      const size_t comma = rest.find(',');
      if (const auto address = usys_parse_ipv4(platform::trim(rest.substr(0, comma)))) list.push_back(*address);
      rest.remove_prefix(comma == std::string_view::npos ? rest.size() : comma + 1);
    }
    return list;
  }
  ifaddrs* all = nullptr;
  if (getifaddrs(&all) != 0) {
    USYS_LOG("getifaddrs: errno = %d", errno);
    return list;
  }
  for (const ifaddrs* one = all; one; one = one->ifa_next) {
    if (!one->ifa_addr || one->ifa_addr->sa_family != AF_INET || !(one->ifa_flags & IFF_UP)) continue;
    const uint32_t address = ntohl(reinterpret_cast<const sockaddr_in*>(one->ifa_addr)->sin_addr.s_addr);
    if (address != 0 && address >> 24 != 127) list.push_back(address);
  }
  freeifaddrs(all);
  return list;
}

std::optional<std::vector<uint8_t>> usys_base64_decode(std::string_view text) {
  constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::vector<uint8_t> out;
  uint32_t group = 0;
  int letters = 0;
  bool padded = false;
  for (const char c : text) {
    if ((padded = c == '=')) break;
    const size_t value = kAlphabet.find(c);
    if (value == std::string_view::npos) continue;
    group = group << 6 | static_cast<uint32_t>(value);
    if (++letters < 4) continue;
    out.insert(out.end(),
               {static_cast<uint8_t>(group >> 16), static_cast<uint8_t>(group >> 8), static_cast<uint8_t>(group)});
    group = 0;
    letters = 0;
  }
  if (letters == 0) return out;
  if (letters == 1 || !padded) return {};
  group <<= 6 * (4 - letters);
  out.push_back(static_cast<uint8_t>(group >> 16));
  if (letters == 3) out.push_back(static_cast<uint8_t>(group >> 8));
  return out;
}

}  // namespace quorlan
