// Measures how often automatic exposure and the one-push white balance are wrong, on artificial frames whose light is
// known. For comparison a plain way is measured, too: it multiplies the exposure by target / mean.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <functional>
#include <memory>
#include <numbers>
#include <numeric>
#include <random>
#include <vector>

#include "camlib/isp/context.h"

namespace {

// A run has kFrames frames of kSize x kSize pixels; from frame kSettled on the exposure should be right.
constexpr int kSize = 24, kFrames = 300, kSettled = 60;
constexpr uint32_t kLongest = 350000;

IspPipelinePtr pipeline(IspClient* client = nullptr) {
  IspParams params;
  params.width = params.height = kSize;
  params.exposure = {100, kLongest, 10000};
  params.temp_tint = false;
  IspPipelinePtr p = isp_create(params, client);
  for (const IspArea area : {IspArea::Exposure, IspArea::WhiteBalance})
    isp_put_rect(p.get(), area, {0, 0, kSize, kSize});
  return p;
}

struct Scene {
  int target;
  // Returns the brightness, in levels, that a microsecond gives at the lowest gain.
  std::function<double(int frame)> light;
  double dark = 1;       // factor by which tissue weakens the light, or 1 without tissue
  double gain_step = 0;  // factor from one gain of the sensor to the next, or 0 if any gain can be set
};

// A way to control the exposure: a function that gets a raw frame, and returns the exposure for the next one.
using Control = std::function<IspExposure(const std::vector<uint8_t>& raw)>;

Control automatic_exposure(int target) {
  const std::shared_ptr<IspPipeline> p = pipeline();
  isp_put_auto_expo_target(p.get(), target);
  isp_put_auto_expo_enable(p.get(), true);
  return [p](const auto& raw) {
    isp_auto_exposure(p.get(), {raw, {}});
    return isp_exposure(p.get());
  };
}

Control plain_way(int target) {
  return [target, light = 1e4, frame = 0](const auto& raw) mutable {
    const double mean = std::accumulate(raw.begin(), raw.end(), 0.0) / static_cast<double>(raw.size());
    if (++frame % 3 == 0 && std::abs(mean - target) >= 5)
      light = std::clamp(light * std::clamp(target / std::max(mean, 1.0), 0.1, 10.0), 100.0, 5.0 * kLongest);
    const double time = std::min(light, 1.0 * kLongest);
    return IspExposure{static_cast<uint32_t>(time), static_cast<uint16_t>(100 * light / time)};
  };
}

// Returns the mean brightness of each frame from frame kSettled on. A change of the exposure shows `delay` frames
// later.
std::vector<double> expose(const Scene& s, const Control& control, size_t delay) {
  std::vector<IspExposure> sent(delay, {10000, 100});
  std::vector<double> means;
  std::vector<uint8_t> raw(kSize * kSize);
  std::mt19937 random;
  for (int f = 0; f < kFrames; ++f) {
    const IspExposure now = sent[static_cast<size_t>(f)];
    double gain = now.gain / 100.0;
    if (s.gain_step > 0) gain = std::pow(s.gain_step, std::floor(std::log(gain) / std::log(s.gain_step) + 1e-9));
    const double white = s.light(f) * now.time * gain;
    for (size_t i = 0; i < raw.size(); ++i) {  // the slide moves by a column in four frames
      const bool tissue = std::sin((f / 4.0 + static_cast<double>(i % kSize)) * 0.13) > 0;
      const double v = white * (tissue ? s.dark : 1) + static_cast<double>(random() % 7) - 3;
      raw[i] = static_cast<uint8_t>(std::clamp(v, 0.0, 255.0));
    }
    if (f >= kSettled) means.push_back(std::accumulate(raw.begin(), raw.end(), 0.0) / static_cast<double>(raw.size()));
    sent.push_back(control(raw));
  }
  return means;
}

void report(const char* name, const std::vector<Scene>& scenes, double most_off) {
  const auto wrong = [&](auto make) {
    int bad = 0, all = 0;
    for (const Scene& s : scenes) {
      for (const size_t delay : {1, 3, 4}) {
        for (const double mean : expose(s, make(s.target), delay)) {
          bad += std::abs(mean - s.target) > most_off * s.target;
          ++all;
        }
      }
    }
    return 1.0 * bad / all;
  };
  printf("the plain way: %.3f\n", wrong(plain_way));
  printf("ratio: exposure %s wrong/all = %.3f\n", name, wrong(automatic_exposure));
}

struct Told : IspClient {
  std::array<int32_t, 3> gains{};
  void on_wb_gains(const std::array<int32_t, 3>& g) override { gains = g; }
};

// Prints the share of one-push white balances that go wrong on a white ground. A balance is wrong if red, green and
// blue of a white at level 200 differ by more than 6 levels afterwards, or if it is refused although no sample is
// clipped.
void report_white() {
  int bad = 0, all = 0;
  std::mt19937 random;
  std::normal_distribution<double> noise(0, 3);
  for (const std::array<double, 3>& lamp :
       {std::array{0.6, 1.0, 0.7}, {1.0, 0.75, 0.35}, {0.5, 0.9, 1.0}}) {  // each lamp has its red, green and blue
    for (double light = 80; light < 600; light *= 1.07) {
      Told told;
      const IspPipelinePtr p = pipeline(&told);
      std::vector<uint8_t> raw, picture(kSize * kSize * 3);
      for (size_t i = 0; i < kSize * kSize; ++i) {
        const size_t colour = 2u - bayer_colour_table[i % kSize % 2 * 2 + i / kSize % 2];
        raw.push_back(static_cast<uint8_t>(std::clamp(light * lamp[colour] + noise(random), 0.0, 255.0)));
      }
      isp_start_white_balance(p.get());
      isp_process_frame(p.get(), {raw, {}}, picture);
      std::array<double, 3> white{};
      for (size_t c = 0; c < 3; ++c) white[c] = lamp[c] * (told.gains[c] + 128);
      const auto [least, most] = std::ranges::minmax(white);
      bad += isp_white_refused(p.get()) ? light < 240 : 200 * (1 - least / most) > 6;
      ++all;
    }
  }
  printf("ratio: white balance spoiled/all = %.3f\n", 1.0 * bad / all);
}

}  // namespace

int main() {
  std::vector<Scene> still, moving, fading, flickering, coarse;
  for (const int target : {60, 120, 200}) {
    for (double light = 0.0005; light < 1; light *= 6) {
      still.push_back({target, [light](int) { return light; }});
      if (light < 0.001) continue;
      for (const double dark : {0.1, 0.4, 0.7}) moving.push_back({target, [light](int) { return light; }, dark});
    }
    for (const double rate : {0.99, 1.01})
      fading.push_back({target, [rate](int f) { return 0.05 * std::pow(rate, std::abs(f % 400 - 200)); }});
    for (const double rate : {15, 24, 31, 59}) {  // the rates are frames per second
      flickering.push_back(
          {target, [rate](int f) { return 0.05 * (1 + 0.15 * std::sin(f * 200 / rate * std::numbers::pi)); }});
    }
    for (double light = target / 1e6; light < target / 4e5; light *= 1.2)
      coarse.push_back({target, [light](int) { return light; }, 1, 1.6});
  }
  report("of a still scene", still, 0.1);
  report("of a moving slide", moving, 0.25);
  report("in fading light", fading, 0.1);
  report("in flickering light", flickering, 0.4);
  report("with few gains", coarse, 0.4);
  report_white();
}
