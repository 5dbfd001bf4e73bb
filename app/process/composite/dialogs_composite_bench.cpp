// Makes a composite of eight channels of 20 megapixels, as the dialog does, and compares the time with eight plain
// copies of the result on one core.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <random>
#include <vector>

#include "app/process/composite/composite.h"
#include "platform/parallel.h"
#include "platform/testing/timing.h"

namespace {

constexpr int kWidth = 5472, kHeight = 3648, kRuns = 7;

}  // namespace

int main() {
  std::minstd_rand random;
  std::vector<CompositeChannel> channels;
  for (int i = 0; i < 8; ++i) {
    PackedDib image = PackedDib::create(kWidth, kHeight, 8);
    const DibEdit out = image.edit();
    std::generate(out.rows, out.row(kHeight), [&] { return static_cast<uint8_t>(random() % 64); });
    const auto part = static_cast<unsigned>(20 + 30 * i);
    channels.push_back({image, make_color(part, 255 - part, 128), {.shift = {i - 4, 3 - i}}});
  }
  CompositeAdjustment whole;
  PackedDib result;
  const auto render = [&] { result = composite_render(kWidth, kHeight, channels, whole); };
  const double eight = best_ms(kRuns, render);
  double one_core = 0;
  platform::Workers(1).run([&] { one_core = best_ms(kRuns, render); });

  PackedDib copy = PackedDib::create(kWidth, kHeight, 24);
  const DibEdit to = copy.edit();
  const double copies = best_ms(kRuns, [&] {
    for (int i = 0; i < 8; ++i) {
      memcpy(to.rows, result.view().rows, to.stride * kHeight);
    }
  });
  std::printf("composite %.1f ms (on one core %.1f ms), eight copies %.1f ms\n", eight, one_core, copies);
  std::printf("ratio: composite eight/copies = %.3f\n", eight / copies);

  for (CompositeChannel& channel : channels) channel.adjustment.tone = {60, 70, 40};
  channels[0].background = true;
  whole.tone = {55, 55, 55};
  std::printf("with all tones and a background %.1f ms\n", best_ms(kRuns, render));
}
