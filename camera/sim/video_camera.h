// A simulated camera that finishes its pictures itself, as video devices and network cameras do. Its owner turns what
// it was told into Controls, and writes back what the automatic modes chose.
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

struct Gains {  // Gains of red and blue, where green has 1.
  double red = 1, blue = 1;
};
// Returns the gains for a temperature and a tint. A higher temperature makes the picture warmer, a higher tint less
// green. 6500 and 1 give gains of 1.
Gains gains_of(double kelvin, double tint = 1);
double kelvin_of(Gains);
double tint_of(Gains);

struct Controls {
  double exposure_us = 10000, gain = 1;
  double target = 1;  // brightness that automatic exposure aims at, as a factor on the usual brightness
  Gains balance;
  // Where the balance is measured, in the unflipped picture from the top; an empty rectangle means the whole picture.
  Rect32 area{};
  double brightness = 0;  // an offset on the picture, where white is 1
  double hue = 0;         // in degrees
  double contrast = 1, saturation = 1, gamma = 1;
  double sharpness = 0, denoise = 0;  // from 0 to 1
  bool skips = false;                 // smaller sizes skip pixels in place of binning them, which gives more noise
  bool negative = false, flip_h = false, flip_v = false;
};

// What the automatic modes choose for the next picture.
struct Advice {
  double exposure_us;  // the exposure that is a step nearer to the target
  Gains balance;
};

// Makes pictures as the Controls of its owner say. Only one thread at a time may use an object. In place of the chart
// it shows the slide, without drift and always with the same noise, so that two pictures differ only by their controls.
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
  std::array<std::vector<float>, 3> planes_;  // samples of the sensor, before they are limited to white
};

}  // namespace sim
