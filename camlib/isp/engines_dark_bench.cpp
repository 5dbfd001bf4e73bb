// Measures how well a dark field takes a sensor's glow and its hot pixels off a picture. The measure is the difference,
// in levels, from the picture of a sensor that has neither. For comparison the same is measured for a plain way: the
// exact dark frame is taken off the samples, and the median of the surroundings takes the place of each hot pixel.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <vector>

#include "camera/dark_field_engine.h"
#include "camlib/isp/isp.h"

namespace {

constexpr int kWidth = 640, kHeight = 480, kPixels = kWidth * kHeight;
using Plane = std::vector<double>;

size_t place(int x, int y) {
  return static_cast<size_t>(y * kWidth + x);
}

void curve(IspPipeline* p) {
  isp_put_process_flags(p, isp_settings(p).process_flags | kIspCurve);
}
void gamma(IspPipeline* p) {
  isp_put_contrast_gamma(p, 0, 60);
}
void white(IspPipeline* p) {
  isp_put_temp_tint(p, 3500, 1000);
}

struct Series {
  const char* name;
  double glow;
  bool color = true, stars = false;
  double ground = 190;     // brightness around the cells
  bool stretched = false;  // whether the picture has half as many columns as the raw frame, and twice as many rows
  void (*before)(IspPipeline*) = nullptr;  // called before the dark field is captured; `after` is called afterwards
  void (*after)(IspPipeline*) = nullptr;
};

struct Sensor {
  Plane dark = Plane(kPixels);
  std::vector<size_t> hot;
};

// Returns a computed picture: stars on a dark sky if `stars` is set, otherwise stained biological cells on a background
// of the brightness `ground`.
Plane scene(bool stars, double ground, std::mt19937& random) {
  Plane light(kPixels, stars ? 6 : ground);
  const auto pick = [&](double from, double to) { return std::uniform_real_distribution(from, to)(random); };
  for (int i = 0; i < (stars ? 1500 : 90); ++i) {
    const double cx = pick(0, kWidth), cy = pick(0, kHeight), radius = stars ? 1.1 : pick(8, 25);
    const double strength = stars ? pick(20, 150) : -pick(40, 130);
    const int reach = static_cast<int>(radius * 3) + 1;
    for (int y = std::max(0, static_cast<int>(cy) - reach); y < std::min<double>(kHeight, cy + reach); ++y)
      for (int x = std::max(0, static_cast<int>(cx) - reach); x < std::min<double>(kWidth, cx + reach); ++x) {
        const double d = std::hypot(x - cx, y - cy) / radius;
        light[place(x, y)] += strength * (stars ? std::exp(-d * d / 2) : 1 / (1 + std::exp(12 * (d - 1))));
      }
  }
  return light;
}

// Returns a sensor with a glow in one corner. Some of its hot pixels are neighbours.
Sensor make_sensor(double glow, std::mt19937& random) {
  Sensor s;
  for (int y = 0; y < kHeight; ++y)
    for (int x = 0; x < kWidth; ++x) s.dark[place(x, y)] = 2 + glow * std::exp(-std::hypot(x, y) / 120);
  for (int i = 0; i < 300; ++i) {
    const size_t at = random() % kPixels;
    s.hot.insert(s.hot.end(), {at, i % 5 ? at : (at + 1) % kPixels});
  }
  for (const size_t at : s.hot) s.dark[at] += 25 + random() % 75;
  return s;
}

std::vector<uint8_t> expose(const Plane& light, const Plane* dark, double noise, std::mt19937& random) {
  std::vector<uint8_t> raw(kPixels);
  std::normal_distribution<double> error(0, 1);
  for (size_t i = 0; i < raw.size(); ++i)
    raw[i] =
        static_cast<uint8_t>(std::clamp(light[i] + (dark ? (*dark)[i] : 0) + noise * error(random) + 0.5, 0.0, 255.0));
  return raw;
}

std::vector<uint8_t> picture(IspPipeline* p, const std::vector<uint8_t>& raw) {
  std::vector<uint8_t> made(isp_row_bytes(IspFormat::Rgb24, kWidth) * kHeight);
  if (!isp_process_frame(p, {raw, {}}, made)) abort();
  return made;
}

std::vector<uint8_t> plain_way(std::vector<uint8_t> raw, const Sensor& sensor, bool color) {
  for (size_t i = 0; i < raw.size(); ++i) raw[i] = static_cast<uint8_t>(std::max(0.0, raw[i] - sensor.dark[i] + 0.5));
  const int apart = color ? 2 : 1;
  for (const size_t at : sensor.hot) {
    const int x = std::clamp(static_cast<int>(at) % kWidth, apart, kWidth - 1 - apart),
              y = std::clamp(static_cast<int>(at) / kWidth, apart, kHeight - 1 - apart);
    std::vector<uint8_t> around;
    for (int v = y - apart; v <= y + apart; v += apart)
      for (int u = x - apart; u <= x + apart; u += apart) around.push_back(raw[place(u, v)]);
    std::ranges::nth_element(around, around.begin() + 4);
    raw[at] = around[4];
  }
  return raw;
}

// Returns the error between two pictures. In pictures of stars, only the stars in the corner where the sensor glows
// count.
double error(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b, const Plane& light, const Series& s) {
  double sum = 0, count = 0;
  for (size_t i = 0; i < a.size(); ++i) {
    if (s.stars && (light[i / 3] < 12 || std::hypot(i / 3 % kWidth, i / 3 / kWidth) > 120)) continue;
    sum += (a[i] - b[i]) * (a[i] - b[i]);
    ++count;
  }
  return std::sqrt(sum / count);
}

std::array<double, 3> measure(const Series& s) {
  std::mt19937 random(1);
  const Plane light = scene(s.stars, s.ground, random), none(kPixels);
  const Sensor sensor = make_sensor(s.glow, random);
  IspParams params;
  params.raw_width = kWidth;
  params.raw_height = kHeight;
  params.width = s.stretched ? kWidth / 2 : kWidth;
  params.height = s.stretched ? kHeight * 2 : kHeight;
  params.color = s.color;
  params.curve_allowed = params.usb3 = true;
  const IspPipelinePtr p = isp_create(params, nullptr);
  isp_put_process_flags(p.get(), isp_settings(p.get()).process_flags & ~kIspCurve);
  if (s.before) s.before(p.get());
  isp_dark_field(p.get())->capture(10, nullptr, nullptr);
  while (isp_dark_field(p.get())->captures()) picture(p.get(), expose(none, &sensor.dark, 1.5, random));
  if (s.after) s.after(p.get());

  const std::vector<uint8_t> wanted = picture(p.get(), expose(light, nullptr, 0, random)),
                             raw = expose(light, &sensor.dark, 1.5, random);
  const auto off = [&](const std::vector<uint8_t>& made) { return error(made, wanted, light, s); };
  const double without = off(picture(p.get(), raw)), plain = off(picture(p.get(), plain_way(raw, sensor, s.color)));
  isp_dark_field(p.get())->enable(true);
  return {without, off(picture(p.get(), raw)), plain};
}

}  // namespace

int main() {
  const Series all[] = {
      {.name = "neutral tone", .glow = 30},
      {.name = "curve", .glow = 8, .before = curve},
      {.name = "curve", .glow = 30, .before = curve},
      {.name = "gamma", .glow = 30, .before = gamma},
      {.name = "gamma, monochrome", .glow = 30, .color = false, .before = gamma},
      {.name = "gamma, stretched", .glow = 30, .stretched = true, .before = gamma},
      {.name = "later gamma", .glow = 30, .after = gamma},
      {.name = "later white balance", .glow = 30, .after = white},
      {.name = "overexposed white", .glow = 30, .ground = 300, .after = white},
      {.name = "stars", .glow = 25, .stars = true},
      {.name = "stars", .glow = 40, .stars = true},
      {.name = "stars", .glow = 60, .stars = true},
      {.name = "stars, monochrome", .glow = 60, .color = false, .stars = true},
  };
  printf("%-20s glow  without  dark field  plain way\n", "");
  for (const Series& s : all) {
    const auto [without, made, plain] = measure(s);
    printf("%-20s %4.0f %8.1f %11.1f %10.1f\n", s.name, s.glow, without, made, plain);
    printf("ratio: dark field %s %.0f error/plain way = %.2f\n", s.name, s.glow, made / plain);
  }
}
