#include "camlib/sim/sim_scene.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camlib/isp/isp.h"

namespace {

// Blue, green, red of the patches, from the left.
constexpr double kPatches[6][3] = {{0.90, 0.90, 0.90}, {0.10, 0.15, 0.75}, {0.20, 0.60, 0.15},
                                   {0.70, 0.25, 0.10}, {0.15, 0.75, 0.80}, {0.25, 0.25, 0.25}};
constexpr double kFullExposure = 120000;           // microseconds until white clips
constexpr double kSensor[3] = {0.70, 1.00, 0.60};  // what a colour sensor makes of white

double brightness(int region, int colour, double u, int x) {
  switch (region) {
    case 0:
      return kPatches[std::min(5, static_cast<int>(u * 6))][colour];
    case 1:
      return u;
    case 2:
      return x / 2 % 4 < 2 ? 0.55 : 0.35;
    default:
      return u < 0.5 ? 0.95 : 0.05;
  }
}

}  // namespace

void SimScene::set(const SimFrame& frame, std::span<const std::array<int, 2>> defects) {
  if (frame == frame_) return;
  frame_ = frame;
  const double white = (1 << frame.depth) - 1, light = frame.exposure_us * frame.gain / kFullExposure;
  for (int region = 0; region < kRegions; region++) {
    for (int parity = 0; parity < 2; parity++) {
      std::vector<uint8_t>& row = rows_[region][parity];
      row.resize(size_t(frame.width) * frame.sample_bytes());
      for (int i = 0; i < frame.width; i++) {
        const int x = frame.left + i;
        const int colour = frame.phase < 0 ? 1 : bayer_colour_table[frame.phase * 4 + (x & 1) * 2 + parity];
        const double value = brightness(region, colour, (x + 0.5) / frame.full_width, x) *
                             (frame.phase < 0 ? 1 : kSensor[colour]) * light;
        const auto sample = static_cast<uint16_t>(std::lround(std::clamp(value, 0.0, 1.0) * white));
        if (frame.depth > 8)
          memcpy(&row[2 * size_t(i)], &sample, 2);
        else
          row[i] = static_cast<uint8_t>(sample);
      }
    }
  }
  stuck_.clear();
  for (const auto& [x, y] : defects)
    if (x >= frame.left && x < frame.left + frame.width && y >= frame.top && y < frame.top + frame.height)
      stuck_.push_back((size_t(y - frame.top) * frame.width + size_t(x - frame.left)) * frame.sample_bytes());
  std::ranges::sort(stuck_);
}

SimScene::Region SimScene::region(int y, uint32_t number) const {
  const int height = frame_.full_height, bar = std::max(2, height / 32);
  if (const int at = (y + height - static_cast<int>(number * 8ull % height)) % height; at < bar) return Bar;
  const int from_top = height - 1 - y;
  return from_top < height / 2 ? Patches : from_top < height * 7 / 10 ? Wedge : Lines;
}

void SimScene::fill(uint32_t number, size_t offset, std::span<uint8_t> out) const {
  const size_t samples = frame_.samples(), pitch = size_t(frame_.width) * frame_.sample_bytes(), begin = offset;
  size_t done = 0;
  while (done < out.size() && offset < samples) {
    const int row = static_cast<int>(offset / pitch), y = frame_.top + row;
    const size_t in_row = offset % pitch, n = std::min(pitch - in_row, out.size() - done);
    memcpy(out.data() + done, rows_[region(y, number)][y & 1].data() + in_row, n);
    done += n;
    offset += n;
  }
  // What lies behind the samples, and the number in the first four of them.
  for (; done < out.size(); done++, offset++) out[done] = static_cast<uint8_t>(number >> 8 * ((offset - samples) % 4));
  const auto put = [&](size_t at, uint8_t value) {
    if (at >= begin && at - begin < out.size()) out[at - begin] = value;
  };
  for (auto it = std::ranges::lower_bound(stuck_, begin > 1 ? begin - 1 : 0);
       it != stuck_.end() && *it < begin + out.size(); ++it) {
    put(*it, 0xFF);
    if (frame_.depth > 8) put(*it + 1, static_cast<uint8_t>(((1 << frame_.depth) - 1) >> 8));
  }
  for (size_t i = 0; i < 4; i++) {
    put(i * frame_.sample_bytes(), static_cast<uint8_t>(number >> 8 * i));
    if (frame_.depth > 8) put(i * 2 + 1, 0);
  }
}
