#include "camera/sim/scene.h"

#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "camera/sim/subjects.h"

namespace sim {

Setting Setting::of_environment() {
  const auto variable = [](const char* name) {
    const char* const value = getenv(name);
    return std::string(value ? value : "");
  };
  const std::string name = variable("ZENTRIX_SIM_SCENE");
  return {.subject = name == "slide"    ? Subject::Slide
                     : name == "stars"  ? Subject::Stars
                     : name == "planet" ? Subject::Planet
                                        : Subject::Chart,
          .noise = variable("ZENTRIX_SIM_NOISE") != "0",
          .cover = variable("ZENTRIX_SIM_COVER")};
}

bool Setting::covered() const {
  return !cover.empty() && access(cover.c_str(), F_OK) == 0;
}

double Setting::light(double times) const {
  return night() && times > 1 ? std::pow(times, 1 / 6.0) : times;
}

float Setting::noise_level(double times) const {
  if (!noise) return 0;
  return night() ? 5 / 255.f / static_cast<float>(std::pow(std::max(times, 1.0), 0.25)) : 1.2f / 255;
}

std::unique_ptr<Scene> make_scene(Subject subject, int width, int height) {
  switch (subject) {
    case Subject::Slide:
      return make_slide(width, height);
    case Subject::Stars:
      return make_stars(width, height);
    case Subject::Planet:
      return make_planet(width, height);
    case Subject::Chart:
      break;
  }
  return nullptr;
}

Pixel warm_pixel(int index, int width, int height) {
  Chance chance(static_cast<uint32_t>(index) + 70);
  return {static_cast<int>(chance(0.05f, 0.95f) * static_cast<float>(width)),
          static_cast<int>(chance(0.05f, 0.95f) * static_cast<float>(height))};
}

const float* noise_row(uint32_t frame, int row) {
  constexpr uint32_t kStarts = 1 << 16;
  static const std::vector<float> table = [] {
    std::vector<float> all(kStarts + kNoiseRow);
    Chance chance(1);
    for (float& value : all)
      for (int i = 0; i < 12; i++) value += chance(-0.5f, 0.5f);
    return all;
  }();
  return &table[scramble(scramble(frame) + static_cast<uint32_t>(row)) % kStarts];
}

}  // namespace sim
