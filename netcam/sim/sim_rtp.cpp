#include "netcam/sim/sim_rtp.h"

#include <algorithm>

namespace netsim {
namespace {

using Bytes = std::vector<uint8_t>;
constexpr size_t kPayload = 1400;

// Units that may come before a picture: a delimiter, and a supplemental unit with one byte of filling.
constexpr uint8_t kDelimiter264[] = {0x09, 0xF0}, kSei264[] = {0x06, 0x03, 0x01, 0xFF, 0x80};
constexpr uint8_t kDelimiter265[] = {0x46, 0x01, 0x50}, kSei265[] = {0x4E, 0x01, 0x03, 0x01, 0xFF, 0x80};

void append(Bytes& to, std::span<const uint8_t> bytes) {
  to.insert(to.end(), bytes.begin(), bytes.end());
}

void add_fragments(bool h265, std::span<const uint8_t> unit, std::vector<Bytes>& payloads) {
  const Bytes head = h265 ? Bytes{static_cast<uint8_t>((unit[0] & 0x81) | 49 << 1), unit[1]}
                          : Bytes{static_cast<uint8_t>((unit[0] & 0xE0) | 28)};
  const int type = h265 ? unit[0] >> 1 & 63 : unit[0] & 31;
  unit = unit.subspan(head.size());
  for (int start = 0x80; !unit.empty(); start = 0) {
    const size_t n = std::min(unit.size(), kPayload - head.size() - 1);
    Bytes& payload = payloads.emplace_back(head);
    payload.push_back(static_cast<uint8_t>(start | (n == unit.size() ? 0x40 : 0) | type));
    append(payload, unit.first(n));
    unit = unit.subspan(n);
  }
}

}  // namespace

std::vector<Bytes> packetise(const RtpOptions& options, std::vector<std::span<const uint8_t>> units) {
  if (options.delimiters && options.h265) units.insert(units.begin(), {kDelimiter265, kSei265});
  if (options.delimiters && !options.h265) units.insert(units.begin(), {kDelimiter264, kSei264});
  std::vector<Bytes> payloads;
  bool open = false;  // whether further units can be added to the last payload
  for (const auto unit : units) {
    if (unit.size() + 4 > kPayload) {
      add_fragments(options.h265, unit, payloads);
      open = false;
    } else if (!options.aggregate) {
      payloads.emplace_back(unit.begin(), unit.end());
    } else {
      if (!open || payloads.back().size() + 2 + unit.size() > kPayload) {
        payloads.push_back(options.h265 ? Bytes{48 << 1, 1} : Bytes{0x60 | 24});
      }
      open = true;
      append(payloads.back(), Bytes{static_cast<uint8_t>(unit.size() >> 8), static_cast<uint8_t>(unit.size())});
      append(payloads.back(), unit);
    }
  }
  return payloads;
}

}  // namespace netsim
