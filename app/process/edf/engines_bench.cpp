// Speed of the engines that make one image from many. Focus stacking: 20 megapixels on all processors, against a plain
// copy of the image on one.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <functional>

#include "app/process/cvtools/engine_timings.h"
#include "app/process/edf/edf.h"

namespace {

constexpr int kWidth = 5440, kHeight = 3648;

double time_of(const std::function<void()>& run) {
  const auto start = std::chrono::steady_clock::now();
  run();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// A picture with areas, edges and noise, sharp in one of two halves.
PackedDib picture(int sharp) {
  PackedDib image = PackedDib::create(kWidth, kHeight, 24);
  const DibEdit edit = image.edit();
  uint32_t random = 1;
  for (int y = 0; y < kHeight; ++y)
    for (int i = 0; i < 3 * kWidth; ++i) {
      random = random * 1664525 + 1013904223;
      const int area = (i / 3 / 97 * 31 + y / 61 * 47 + i % 3 * 40) % 200;
      edit.row(y)[i] = static_cast<uint8_t>(i / 3 * 2 / kWidth == sharp ? area + static_cast<int>(random >> 24) % 40
                                                                        : area / 2 + 60);
    }
  return image;
}

double fuse(const std::vector<PackedDib>& images, const EdfCommand& command) {
  return time_of([&] {
    EdfImages source(images);
    std::atomic<int> percent{0};
    const EdfResult result = edf_run(command, source, percent, std::atomic<bool>(false));
    if (result.code != kEdfDone) printf("failed: %d\n", result.code);
  });
}

}  // namespace

int main() {
  const PackedDib one = picture(0), other = picture(1);
  std::vector<uint8_t> copy(one.block().size());
  const EdfOptions options{{107, 125, 93}};
  double single = 1e9, stack = 1e9, plain = 1e9;
  for (int i = 0; i < 8; ++i) {  // in turns, so that a busy moment of the machine meets all of them
    single = std::min(single, fuse({one}, {0, 0, options}));
    stack = std::min(stack, fuse({one, other, one, other, one, other, one, other, one, other}, {0, 0, options}));
    plain = std::min(plain, time_of([&] { memcpy(copy.data(), one.block().data(), copy.size()); }));
  }
  printf("one image %.1f ms, a stack of ten %.1f ms, plain copy %.1f ms\n", single, stack, plain);
  printf("ratio: edf image/copy = %.3f\n", single / plain);
  for (const auto& [name, command] : {std::pair<const char*, EdfCommand>{"method 1", {1, 0, options}},
                                      {"shift and scale", {0, 1, options}},
                                      {"rotation", {0, 2, {{107, 125, 93, 0, 0, 20}}}},
                                      {"depth map", {3, 0, {{3, 5, 250, 750, 5}}}}})
    printf("%s, four images: %.0f ms\n", name, fuse({one, other, one, other}, command));
  print_engine_timings();
}
