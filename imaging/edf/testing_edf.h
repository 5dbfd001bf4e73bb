// Images and stacks for this folder's tests.
#pragma once
#include <cmath>
#include <functional>
#include <random>

#include "imaging/edf/edf.h"
#include "platform/parallel.h"

using enum EdfMethod;
using enum EdfAlign;

using Colour = std::function<int(int x, int y, int c)>;  // c is 0 for blue, 1 for green, 2 for red

inline PackedDib paint(int width, int height, const Colour& colour) {
  PackedDib image = PackedDib::create(width, height, 24);
  const DibEdit edit = image.edit();
  platform::for_rows(height, [&](int first, int last) {
    for (int y = first; y < last; ++y)
      for (int i = 0; i < 3 * width; ++i) edit.row(y)[i] = static_cast<uint8_t>(colour(i / 3, y, i % 3));
  });
  return image;
}
inline PackedDib flat(int width, int height, int value) {
  return paint(width, height, [=](int, int, int) { return value; });
}

// A smooth scene that has a value from 0 to 255 at every place, also between pixels. It consists of waves that are 10
// to 100 pixels long.
class Scene {
 public:
  Scene() {
    std::mt19937 random(7);
    const auto next = [&](double low, double high) {
      return low + (high - low) * static_cast<double>(random()) / 4294967296.;
    };
    for (auto& wave : waves_) {
      const double angle = next(0, 6.28), length = next(10, 100);
      wave = {std::cos(angle) * 6.28 / length, std::sin(angle) * 6.28 / length, next(0, 6.28)};
    }
  }
  int operator()(double x, double y, int c) const {
    double sum = 0;
    for (const auto& [u, v, phase] : waves_) sum += std::sin(u * x + v * y + phase + c);
    return static_cast<int>(std::clamp(128 + 30 * sum, 0., 255.));
  }

 private:
  struct Wave {
    double u, v, phase;
  };
  Wave waves_[9];
};

inline EdfResult fuse(std::vector<PackedDib> images, const EdfCommand& command) {
  EdfImages source(std::move(images));
  std::atomic<int> percent{0};
  return edf_run(command, source, percent, std::atomic<bool>(false));
}
inline std::vector<int> pixel(const PackedDib& image, int x, int y) {
  const uint8_t* p = image.view().row(y) + 3 * x;
  return {p[0], p[1], p[2]};
}
