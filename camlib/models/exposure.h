// How an exposure time becomes lines. Three rules serve all models; the members bring the numbers.
#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>

// Cameras whose frame length and shutter are set apart: the sensor is exposed from shutter to the end of the frame.
// Short exposures leave the frame as it is, longer ones stretch it.
struct FrameRule {
  uint32_t base;                  // shortest frame
  uint32_t short_below;           // lines that fit into it
  uint32_t margin;                // lines that a longer frame has beyond the exposure
  uint32_t long_shutter;          // then
  uint32_t early = 0;             // lines by which the shutter comes earlier in the shortest frame
  uint32_t longest = 0xFFFFFFFF;  // frame
};
struct FrameTiming {
  uint32_t frame, shutter;
  bool operator==(const FrameTiming&) const = default;
};
// clocks: what the camera counts in a microsecond; line: length of a line in these.
constexpr uint32_t exposure_lines(double microseconds, double clocks, double line) {
  return static_cast<uint32_t>(std::clamp(microseconds * clocks / line, 1.0, 4294967295.0));
}
constexpr FrameTiming frame_timing(uint32_t lines, const FrameRule& rule) {
  if (lines < rule.short_below) return {rule.base, rule.base - lines - rule.early};
  return {static_cast<uint32_t>(std::min<uint64_t>(uint64_t{lines} + rule.margin, rule.longest)), rule.long_shutter};
}

// USB2 sensors without an FPGA: one register of 16 bits. What is too long for it becomes the longest.
inline uint16_t exposure_register(uint32_t microseconds, double clocks, double line) {
  return static_cast<uint16_t>(std::min(std::round(microseconds * clocks / line), 65535.0));
}

// USB3 sensors without an FPGA: the lines become twice as long until their number fits the register.
struct LineTiming {
  uint32_t rows, line;
};
constexpr LineTiming doubled_lines(uint64_t clocks, uint32_t line) {
  uint64_t rows = clocks / line;
  for (; rows > 0xFFFF; rows /= 2) line *= 2;
  return {static_cast<uint32_t>(rows), line};
}
