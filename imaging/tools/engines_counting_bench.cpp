// Measures how many pictures with strong noise, uneven light, an overexposed ground or pale cells are counted wrong.
// Each picture shows discs of known place and area. A count is right if its number of objects is at most a twentieth
// off, and if nine of ten discs are found singly, with an area that is at most a tenth off.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "imaging/bitmap/bridge.h"
#include "imaging/tools/count_engine.h"

namespace {

// Returns how dark a place is, from 0 (full light) to 1; x and y are -1 to 1.
using Light = double (*)(double x, double y);

struct Scene {
  int radius = 15, discs = 100;
  double ground = 200;  // level of the picture between the discs; above 255 it is overexposed
  double contrast = 60;
  double noise = 2;  // standard deviation of the noise in levels
  double fall = 0;   // the part of the light that is lost where `light` returns 1
  Light light = [](double, double) { return 0.; };
  double closer = 0.25;  // how far a touching disc is moved towards the disc before it, as a part of their distance
  double pale = 0;       // radius of the pale centres that the discs have, as a part of their own radius
  // Whether the pixels share their noise with their neighbours, as in images of colour cameras.
  bool colour_camera = false;
};

bool counted_right(const Scene& s, CountMode mode) {
  cv::Mat_<float> picture(960, 1280, static_cast<float>(s.ground)), grain(picture.size());
  std::vector<cv::Point> centres;
  const int pitch = s.radius * 5 / 2 + 2, across = picture.cols / pitch, down = picture.rows / pitch;
  for (int i = 0; i < s.discs; ++i) {
    const int place = i * across * down / s.discs, x = place % across, y = place / across;
    // For the watershed, every second disc touches the disc before it in its row.
    const bool touches = mode == CountMode::Watershed && x && i % 2;
    centres.emplace_back(x * pitch + pitch / 2 - (touches ? cvRound(pitch * s.closer) : 0), y * pitch + pitch / 2);
    cv::circle(picture, centres.back(), s.radius, cv::Scalar(s.ground - s.contrast), cv::FILLED);
    if (s.pale > 0) cv::circle(picture, centres.back(), cvRound(s.pale * s.radius), cv::Scalar(s.ground), cv::FILLED);
  }
  cv::GaussianBlur(picture, picture, {}, 0.8);
  for (int y = 0; y < picture.rows; ++y)
    for (int x = 0; x < picture.cols; ++x)
      picture(y, x) *= static_cast<float>(1 - s.fall * s.light(2. * x / picture.cols - 1, 2. * y / picture.rows - 1));
  cv::RNG(1).fill(grain, cv::RNG::NORMAL, 0, s.noise);
  cv::Mat levels, colours;
  cv::Mat(mode == CountMode::OtsuBright ? 255 - picture + grain : picture + grain).convertTo(levels, CV_8U);
  cv::cvtColor(levels, colours, s.colour_camera ? cv::COLOR_BayerBG2BGR : cv::COLOR_GRAY2BGR);

  const CountPtr count = ipex_count_create(ipex_mat_to_dib(colours), mode);
  const double area = CV_PI * s.radius * s.radius;
  ipex_count_apply_options(count.get(), {.draw_style = CountDraw::None, .area_min = area / 4});
  const std::vector<CountResult> found = ipex_count_results(count.get());
  const auto is_found = [&](const cv::Point& at) {
    return std::any_of(found.begin(), found.end(), [&](const CountResult& r) {
      return std::hypot(r.center_x - at.x, r.center_y - at.y) < s.radius / 2. && std::abs(r.area - area) < area / 10;
    });
  };
  const auto singly = std::count_if(centres.begin(), centres.end(), is_found);
  return std::abs(static_cast<double>(found.size()) - s.discs) <= s.discs / 20. &&
         static_cast<double>(singly) >= 0.9 * s.discs;
}

struct Share {
  int wrong = 0, all = 0;
  void add(bool right) { wrong += !right, ++all; }
  void print(const char* name) const {
    printf("ratio: counting %s wrong/all = %.2f\n", name, static_cast<double>(wrong) / all);
  }
};

}  // namespace

int main() {
  Share noise, light, overexposed, pale;
  for (const double part : {0.2, 0.3, 0.4})
    for (const auto& [radius, discs] : {std::pair{8, 300}, {15, 10}, {15, 100}, {40, 30}})
      for (const CountMode mode : {CountMode::Watershed, CountMode::OtsuDark, CountMode::OtsuBright})
        for (const bool colour : {false, true})
          noise.add(
              counted_right({.radius = radius, .discs = discs, .noise = 60 * part, .colour_camera = colour}, mode));
  const Light from_a_corner = [](double x, double y) { return (x + y + 2) / 4; };
  const Light to_the_corners = [](double x, double y) { return (x * x + y * y) / 2; };
  const Light of_a_lens = [](double x, double y) { return std::pow((x * x + y * y) / 2, 2); };
  const Light lamp = [](double x, double y) { return 1 - std::exp(-std::pow(x - 0.4, 2) - y * y); };
  for (const double fall : {0.1, 0.2, 0.4})
    for (const double contrast : {30., 90.})
      for (const Light shape : {from_a_corner, to_the_corners, of_a_lens, lamp})
        light.add(counted_right({.contrast = contrast, .fall = fall, .light = shape}, CountMode::Watershed));
  for (const double part : {0.3, 0.4})
    for (const auto& [radius, discs] : {std::pair{8, 300}, {15, 10}, {15, 100}})
      for (const CountMode mode : {CountMode::Watershed, CountMode::OtsuDark})
        for (const bool colour : {false, true})
          overexposed.add(counted_right({.radius = radius,
                                         .discs = discs,
                                         .ground = 275,
                                         .contrast = 120,
                                         .noise = 100 * part,
                                         .colour_camera = colour},
                                        mode));
  for (const double centre : {0.15, 0.25, 0.35})
    for (const auto& [radius, discs] : {std::pair{12, 1200}, {20, 432}, {35, 140}})
      for (const bool colour : {false, true})
        pale.add(
            counted_right({.radius = radius, .discs = discs, .closer = 0.29, .pale = centre, .colour_camera = colour},
                          CountMode::Watershed));
  noise.print("noise");
  light.print("light");
  overexposed.print("overexposed");
  pale.print("pale");
}
