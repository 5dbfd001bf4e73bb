// Functions that make each of the scenes, and the random numbers for them.
#pragma once
#include "camera/sim/scene.h"

namespace sim {

std::unique_ptr<Scene> make_slide(int width, int height);
std::unique_ptr<Scene> make_stars(int width, int height);
std::unique_ptr<Scene> make_planet(int width, int height);

// Returns the height of a pixel divided by its width. Sensors that leave out rows send the whole picture as a flat
// strip, so their pixels are higher than wide.
inline double pixel_aspect(int width, int height) {
  return width > 2 * height ? 0.75 * width / height : 1;
}

constexpr uint32_t scramble(uint32_t v) {
  v = (v ^ v >> 16) * 0x7FEB352D;
  v = (v ^ v >> 15) * 0x846CA68B;
  return v ^ v >> 16;
}

// A source of random numbers. They are the same on every machine, unlike those of the standard distributions.
class Chance {
 public:
  explicit Chance(uint32_t seed) : state_(scramble(seed)) {}
  float operator()(float low, float high) {
    return low + (high - low) * static_cast<float>(scramble(++state_) >> 8) / (1 << 24);
  }

 private:
  uint32_t state_;
};

}  // namespace sim
