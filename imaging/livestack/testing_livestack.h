// Frames for the tests and the benchmark of live stacking.
#pragma once
#include <opencv2/core.hpp>
#include <vector>

#include "camera/sim/scene.h"

namespace livestack {

// Returns a frame of a simulated sky, with noise of this sigma.
inline cv::Mat sky_frame(sim::Subject subject, cv::Size size, uint32_t number, float noise) {
  const auto scene = sim::make_scene(subject, size.width, size.height);
  scene->move_to(number);
  cv::Mat3b frame(size);
  std::vector<float> light(static_cast<size_t>(size.width));
  for (int y = 0; y < size.height; ++y) {
    for (int colour = 0; colour < 3; ++colour) {
      scene->row(colour, 0, y, light);
      const float* const grain = sim::noise_row(number, 3 * y + colour);
      for (int x = 0; x < size.width; ++x) {
        const float value = 255 * (light[static_cast<size_t>(x)] + sim::kDarkOffset) + noise * grain[x];
        frame(y, x)[colour] = cv::saturate_cast<uint8_t>(value);
      }
    }
  }
  return frame;
}

}  // namespace livestack
