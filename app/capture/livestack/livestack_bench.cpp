// A whole frame of live stacking at 1920 x 1200 on one worker, against OpenCV's phase correlation of the same size.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <functional>

#include "app/capture/livestack/grey.h"
#include "app/capture/livestack/stacker.h"
#include "app/capture/livestack/testing.h"
#include "app/process/cvtools/opencv_run.h"
#include "platform/parallel.h"

using namespace livestack;

namespace {

constexpr uint32_t kFrames = 15;

// The median, in processor time.
double milliseconds(const std::function<void(uint32_t)>& work) {
  std::vector<double> times;
  for (uint32_t i = 0; i < kFrames; ++i) {
    const std::clock_t start = std::clock();
    work(i);
    times.push_back(1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
  }
  std::ranges::sort(times);
  return times[kFrames / 2];
}

std::vector<cv::Mat> film(sim::Subject subject) {
  std::vector<cv::Mat> frames;
  for (uint32_t i = 0; i < kFrames; ++i) frames.push_back(sky_frame(subject, {1920, 1200}, i, 5));
  return frames;
}

// With the copy that the camera's thread makes; Additive with its window full.
double stack_time(const char* name, const std::vector<cv::Mat>& frames, const Settings& settings, int number) {
  Stacker stacker(settings, frames[0]);
  const auto stack = [&](uint32_t i, bool align) {
    auto status = LiveStackStatus::ValidationFailed;
    run_opencv([&] { status = stacker.stack(frames[i].clone(), align, number); });
    if (status == LiveStackStatus::Stacked) return;
    std::printf("%s: a frame was dropped\n", name);
    std::exit(1);
  };
  for (int i = 0; settings.mode == Mode::Additive && i <= number; ++i) stack(0, false);
  const double time = milliseconds([&](uint32_t i) { stack(i, true); });
  std::printf("%s: %.1f ms\n", name, time);
  return time;
}

}  // namespace

int main() {
  platform::Workers(1).run([] {
    const auto planet = film(sim::Subject::Planet), stars = film(sim::Subject::Stars);
    const cv::Mat1d a = grey_of(planet[0]), b = grey_of(planet[1]);
    const double yardstick = milliseconds([&](uint32_t) { cv::phaseCorrelate(a, b); });
    std::printf("phaseCorrelate: %.1f ms\n", yardstick);
    const double shifted = stack_time("Planet, Average", planet, {Mode::Average, Type::Planet}, 1);
    const double matched = stack_time("DeepSky, Average", stars, {Mode::Average, Type::DeepSky}, 1);
    const double few = stack_time("Planet, Additive 1", planet, {Mode::Additive, Type::Planet}, 1);
    const double many = stack_time("Planet, Additive 99", planet, {Mode::Additive, Type::Planet}, kLargestNumber);
    std::printf("ratio: stack planet/phaseCorrelate = %.3f\n", shifted / yardstick);
    std::printf("ratio: stack deepsky/phaseCorrelate = %.3f\n", matched / yardstick);
    std::printf("ratio: stack additive 99/1 = %.3f\n", many / few);
  });
}
