// Floats as whole numbers in the same order, and back.
#pragma once
#include <bit>
#include <cstdint>

namespace platform {

inline uint32_t ordered(float value) {
  const auto bits = std::bit_cast<uint32_t>(value);
  return bits ^ (bits >> 31 ? 0xFFFFFFFF : 0x80000000);
}
inline float from_ordered(uint32_t number) {
  return std::bit_cast<float>(number ^ (number >> 31 ? 0x80000000 : 0xFFFFFFFF));
}

}  // namespace platform
