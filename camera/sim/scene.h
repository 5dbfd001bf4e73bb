// The scenes that all simulated devices see. What a scene shows depends only on the frame's number, and is the same at
// every picture size.
#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace sim {

enum class Subject {
  Chart,  // a plain picture for tests; each family of cameras has a chart of its own
  Slide,  // Stained cells and a stage micrometer. 400 micrometers fill the width, and the slide drifts slowly.
  // At 1280 x 960 this scene has about 200 stars, with a sigma of 2 pixels and peaks of 40 to 200 levels. From frame to
  // frame they move by 0.4 pixels and turn by 0.02 degrees.
  Stars,
  Planet,  // a banded disc; at 1280 x 960 its radius is 80, and it jumps by up to 6 pixels from frame to frame
};

struct Setting {
  Subject subject = Subject::Chart;
  bool noise = true;
  std::string cover;  // the lens is covered while this file exists

  // Returns the settings from the environment variables ZENTRIX_SIM_SCENE (chart, slide, stars, planet),
  // ZENTRIX_SIM_NOISE (0 for no noise) and ZENTRIX_SIM_COVER.
  static Setting of_environment();
  bool covered() const;
  bool night() const { return subject == Subject::Stars || subject == Subject::Planet; }
  // Returns the brightness of the picture for an exposure that is `times` times as long as the usual one. In night
  // scenes a longer exposure mainly lowers the noise, and makes the picture only a little brighter: otherwise the sky
  // would be white after a second.
  double light(double times) const;
  float noise_level(double times = 1) const;  // returns the sigma of the noise, where white is 1
  bool operator==(const Setting&) const = default;
};

class Scene {
 public:
  virtual ~Scene() = default;
  virtual void move_to(uint32_t frame) = 0;
  // Writes the light of a colour (0 blue, 1 green, 2 red) in row y, from pixel x on. Rows count from the top, and white
  // is 1.
  virtual void row(int colour, int x, int y, std::span<float> out) const = 0;
};
// Returns the scene as a sensor of this size sees it, or null for Subject::Chart, which has no Scene.
std::unique_ptr<Scene> make_scene(Subject, int width, int height);

// The signal that a sensor adds to the light, where white is 1: an offset, a few warm pixels, and noise. The simulated
// USB cameras have no offset.
constexpr float kDarkOffset = 4 / 255.f, kWarmPixel = 90 / 255.f;
constexpr int kWarmPixels = 8;
struct Pixel {
  int x, y;
};
Pixel warm_pixel(int index, int width, int height);
// noise_row returns kNoiseRow random values of sigma 1, which differ for each frame and row.
constexpr int kNoiseRow = 8192;
const float* noise_row(uint32_t frame, int row);

}  // namespace sim
