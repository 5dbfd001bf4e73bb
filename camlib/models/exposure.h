// How an exposure time becomes lines. The members bring the numbers.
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
  bool too_long = false;  // for the longest frame
  bool operator==(const FrameTiming&) const = default;
};
// clocks: what the camera counts in a microsecond; line: length of a line in these.
constexpr uint32_t exposure_lines(double microseconds, double clocks, double line) {
  return static_cast<uint32_t>(std::clamp(microseconds * clocks / line, 1.0, 4294967295.0));
}
constexpr FrameTiming frame_timing(uint32_t lines, const FrameRule& rule) {
  if (lines < rule.short_below) return {rule.base, rule.base - lines - rule.early};
  const uint64_t frame = uint64_t{lines} + rule.margin;
  return {static_cast<uint32_t>(std::min<uint64_t>(frame, rule.longest)), rule.long_shutter, frame > rule.longest};
}
