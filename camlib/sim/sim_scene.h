// What the simulated cameras look at: colour patches, a grey wedge, fine lines, and a bar that moves. The first samples
// of a frame hold its number. The same spot looks the same at every size and in every region.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

struct SimFrame {
  int width = 0, height = 0;            // sent
  int left = 0, top = 0;                // where that begins in the full frame, in raw rows
  int full_width = 0, full_height = 0;  // of the present size
  int phase = 0;                        // of the full frame; -1: monochrome
  int depth = 8;                        // above 8: samples of 16 bits
  uint32_t extra = 0;                   // bytes behind the samples
  int row = 0;                          // readout row: which defective pixels show
  double exposure_us = 0, gain = 1;
  int sample_bytes() const { return depth > 8 ? 2 : 1; }
  size_t samples() const { return size_t(width) * size_t(height) * size_t(sample_bytes()); }
  size_t bytes() const { return samples() + extra; }
  bool operator==(const SimFrame&) const = default;
};

class SimScene {
 public:
  void set(const SimFrame& frame, std::span<const std::array<int, 2>> defects);
  const SimFrame& frame() const { return frame_; }
  // Bytes from offset on of frame number.
  void fill(uint32_t number, size_t offset, std::span<uint8_t> out) const;

 private:
  enum Region { Patches, Wedge, Lines, Bar, kRegions };
  Region region(int y, uint32_t number) const;
  SimFrame frame_;
  // One row of each region and parity: rows of a region are all alike.
  std::array<std::array<std::vector<uint8_t>, 2>, kRegions> rows_;
  std::vector<size_t> stuck_;  // byte offsets, rising
};
