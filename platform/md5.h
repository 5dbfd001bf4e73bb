// MD5 (RFC 1321) for digests of small files and for cache names. Not for secrets.
#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <string>

namespace platform {

using Md5Digest = std::array<uint8_t, 16>;

class Md5 {
 public:
  Md5();
  void update(std::span<const uint8_t>);
  Md5Digest final();

 private:
  void block(const uint8_t*);
  uint32_t state_[4];
  uint64_t length_ = 0;
  uint8_t rest_[64];
};

Md5Digest md5(std::span<const uint8_t>);
std::string hex(std::span<const uint8_t>);  // returns two hexadecimal digits for each byte, in lower case

}  // namespace platform
