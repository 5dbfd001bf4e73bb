#include "camlib/models/gain_codes.h"

#include <algorithm>
#include <cmath>

#include "platform/math.h"

namespace {
double decibel(double factor) {
  return 20 * std::log10(factor);
}
uint16_t code(double value) {
  return static_cast<uint16_t>(static_cast<int32_t>(value));
}
}  // namespace

uint16_t gain_tenth_db(uint32_t percent) {
  return code(10 * decibel(percent / 100.0));
}
uint16_t gain_third_db(uint32_t percent) {
  return code(decibel(percent / 100.0) * 10 / 3);
}
uint16_t gain_offset_db(uint32_t percent) {
  return code(10 * (decibel(1.42 * percent / 100) - 3));
}
uint16_t gain_reciprocal_a(uint32_t percent) {
  return static_cast<uint16_t>(2048 - 204800 / std::max(percent, 100u));
}
uint16_t gain_reciprocal_b(uint32_t percent) {
  return code(2048 * (1 - 100.0 / std::max(percent, 100u)));
}

uint16_t gain_usb2_ccd(uint32_t percent, int base, uint16_t fallback) {
  const int total = mul_div(static_cast<int>(percent), base, 100);
  return total >= base && total <= 5 * base ? code((decibel(total / 100.0) - 6) / 0.0351) : fallback;
}
uint16_t gain_usb3_ccd(uint32_t percent, double factor) {
  return code((decibel(percent * factor * 2 / 100) - 5.75) / 0.0358);
}

// Most of the following sensors amplify in several stages. Their gain codes also say which of the stages are on.

uint16_t gain_0m3(uint32_t x) {
  const uint32_t c = x < 80 ? 40 : x < 320 ? x * 2 / 5 : x < 640 ? x / 5 + 128 : x <= 1282 ? x / 10 + 384 : 40;
  return static_cast<uint16_t>(c);
}
uint16_t gain_1m3(uint32_t x) {
  const uint32_t b = x * 44 / 100;
  const uint32_t c = x < 3 ? 44 : x <= 290 ? b : x <= 581 ? b / 2 + 128 : x <= 1163 ? b / 4 + 384 : 44;
  return static_cast<uint16_t>(c);
}
uint16_t gain_e1m2(uint32_t percent) {
  constexpr uint32_t kBelow[] = {125, 200, 250, 400, 500, 800, 1000};
  return static_cast<uint16_t>(std::ranges::upper_bound(kBelow, percent) - kBelow);
}
uint16_t gain_3m1(uint32_t percent) {
  const uint32_t c = percent * 15 / 100;
  return static_cast<uint16_t>(c >= 1 && c <= 63 ? c : c >= 64 && c <= 127 ? c / 2 + 64 : 15);
}
uint16_t gain_usb3_3m1(uint32_t percent) {
  // Each entry holds the highest gain in percent for which a code is used, and then this code.
  constexpr uint16_t kCodes[][2] = {{103, 6},  {107, 7},  {112, 8},  {117, 9},  {122, 10}, {129, 11},
                                    {136, 12}, {143, 13}, {152, 14}, {161, 15}, {172, 16}, {185, 18},
                                    {199, 20}, {216, 22}, {235, 24}, {259, 26}, {288, 28}};
  for (const auto& [up_to, value] : kCodes)
    if (percent <= up_to) return value;
  return 30;
}
uint16_t gain_5m0(uint32_t percent) {
  const uint32_t c = percent * 12 / 100;
  return static_cast<uint16_t>(c >= 8 && c <= 63 ? c : c >= 64 && c <= 119 ? c / 2 + 64 : 12);
}
uint16_t calc_analog_gain_code(uint32_t percent) {
  const uint32_t b = percent * 105 / 100;
  const uint32_t c = b < 127    ? 0x1000 + b
                     : b < 254  ? 0x1080 + b / 2
                     : b < 508  ? 0x1180 + b / 4
                     : b < 1016 ? 0x1980 + b / 8
                     : b < 2032 ? 0x2980 + b / 8
                                : 105;
  return static_cast<uint16_t>(c);
}
uint16_t gain_9m8(uint32_t percent) {
  const uint32_t b = percent * 105 / 100, stage = b / 127 + 1;
  return static_cast<uint16_t>(stage <= 7 ? stage * 0x1000 + b / stage : 105);
}
uint16_t gain_16m2(uint32_t percent) {
  return code(std::clamp(decibel(1.15 * percent / 100) / 0.09375 + 256, 128.0, 511.0));
}
uint16_t gain_18m1(uint32_t percent, bool full_size) {
  uint32_t b = 11 * percent / 10 + 30;
  if (!full_size) b /= 2;
  const uint32_t stage = std::clamp(b / 100, 1u, 4u);
  constexpr uint32_t kAnalog[] = {9, 10, 14, 122};
  return static_cast<uint16_t>(64 * b / (stage * 100) * 128 + kAnalog[stage - 1]);
}
