// A simulated camera that finishes its pictures itself, as video devices and network cameras do. Its owner translates
// the settings of the simulated device into Controls, and takes over what the automatic modes have chosen (Advice).
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "camera/sim/scene.h"
#include "platform/types.h"

namespace sim {

struct Gains {  // Gains of red and blue; that of green is always 1.
  double red = 1, blue = 1;
};
// Returns the gains for a temperature and a tint. A higher temperature makes the picture warmer, a higher tint less
// green. 6500 and 1 give gains of 1.
Gains gains_of(double kelvin, double tint = 1);
double kelvin_of(Gains);
double tint_of(Gains);

struct Controls {
  double exposure_us = 10000, gain = 1;
  double target = 1;  // target of automatic exposure, where 1 is the usual brightness
  Gains balance;
  // The area in which white balance measures. It lies in the unflipped picture, with rows counted from the top; an
  // empty rectangle means the whole picture.
  Rect32 area{};
  double brightness = 0;  // an offset on the picture, where white is 1
  double hue = 0;         // in degrees
  double contrast = 1, saturation = 1, gamma = 1;
  double sharpness = 0, denoise = 0;  // from 0 to 1
  bool skips = false;                 // smaller pictures skip pixels instead of binning them, and so have more noise
  bool negative = false, flip_h = false, flip_v = false;
};

// What the automatic modes choose for the next picture.
struct Advice {
  double exposure_us;  // an exposure that brings the brightness a step nearer to the target
  Gains balance;
};

// Makes pictures as the Controls of its owner say. Only one thread at a time may use an object. This camera has no
// chart: with Subject::Chart its pictures show the slide, which then doesn't drift. The noise is then always the same,
// too, so that two pictures differ only by their controls.
class VideoCamera {
 public:
  explicit VideoCamera(Setting setting) : setting_(std::move(setting)) {}
  // Writes a picture in the order blue, green, red. `stride` leads from one row to the row below.
  Advice take(const Controls&, int width, int height, uint8_t* top_row, ptrdiff_t stride);

 private:
  void expose(const Controls&);
  Advice advise(const Controls&) const;
  void develop(const Controls&, uint8_t* top_row, ptrdiff_t stride) const;

  const Setting setting_;
  std::unique_ptr<Scene> scene_;
  int width_ = 0, height_ = 0;
  uint32_t number_ = 0;
  std::array<std::vector<float>, 3> planes_;  // the sensor's samples of each colour, which may exceed white
};

}  // namespace sim
