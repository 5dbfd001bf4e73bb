// Measures the speed of the engines that make one image from many. Focus stacking runs with 20 megapixels on all
// processors, and is compared with a plain copy of the image on a single processor.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <opencv2/features2d.hpp>
#include <opencv2/imgproc.hpp>

#include "imaging/edf/edf.h"
#include "imaging/tools/hamming_match.h"
#include "imaging/tools/wide_blur.h"
#include "platform/testing/timing.h"

namespace {

constexpr int kWidth = 5440, kHeight = 3648;

// Returns a picture with areas, edges and noise. Only one half is sharp: the left one if `sharp` is 0, the right one if
// it is 1.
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
  return time_ms([&] {
    EdfImages source(images);
    std::atomic<int> percent{0};
    const EdfResult result = edf_run(command, source, percent, std::atomic<bool>(false));
    if (result.code != kEdfDone) printf("failed: %d\n", result.code);
  });
}

// Measures both functions, and prints how their times compare. The best of a few runs counts, since any run may meet a
// busy moment of the machine.
void compare(const char* name, int rounds, const std::function<void()>& own, const std::function<void()>& library) {
  const double a = best_ms(rounds + 2, own), b = best_ms(rounds, library);
  printf("%.1f ms against %.1f ms\nratio: %s = %.3f\n", a, b, name, a / b);
}

void compare_with_opencv() {
  // By default, local colour correction blurs an image of 12 megapixels with a kernel of this width, in pixels.
  constexpr int kSize = 2 * (51 * 2999 / 200) + 1;
  cv::Mat plane(3000, 4000, CV_32F), blurred;
  cv::randu(plane, 0, 1);
  const cv::Mat original = plane.clone();
  compare(
      "blur wide/opencv", 1, [&] { wide_blur(plane, kSize, 0); },
      [&] { cv::GaussianBlur(original, blurred, cv::Size(kSize, kSize), 0); });

  cv::Mat descriptors(20000, 61, CV_8U), others(20000, 61, CV_8U);
  cv::randu(descriptors, 0, 256);
  cv::randu(others, 0, 256);
  std::vector<NearestTwo> forward, backward;
  std::vector<std::vector<cv::DMatch>> one_way, other_way;
  const cv::BFMatcher matcher(cv::NORM_HAMMING);
  compare(
      "match both/opencv", 2, [&] { match_both_ways(descriptors, others, forward, backward); },
      [&] {
        matcher.knnMatch(descriptors, others, one_way, 2);
        matcher.knnMatch(others, descriptors, other_way, 2);
      });
}

}  // namespace

int main() {
  const PackedDib one = picture(0), other = picture(1);
  std::vector<uint8_t> copy(one.block().size());
  double single = 1e9, stack = 1e9, plain = 1e9;
  // The measurements take turns, so that a busy moment of the machine slows down all of them.
  for (int i = 0; i < 8; ++i) {
    single = std::min(single, fuse({one}, {}));
    stack = std::min(stack, fuse({one, other, one, other, one, other, one, other, one, other}, {}));
    plain = std::min(plain, time_ms([&] { memcpy(copy.data(), one.block().data(), copy.size()); }));
  }
  printf("one image %.1f ms, a stack of ten %.1f ms, plain copy %.1f ms\n", single, stack, plain);
  printf("ratio: edf image/copy = %.3f\n", single / plain);
  for (const auto& [name, command] : {std::pair<const char*, EdfCommand>{"weighted", {EdfMethod::Weighted}},
                                      {"shift and scale", {.align = EdfAlign::ShiftScale}},
                                      {"rotation", {.align = EdfAlign::ShiftScaleRotate, .options = {.max_angle = 20}}},
                                      {"depth map", {EdfMethod::DepthMap}}})
    printf("%s, four images: %.0f ms\n", name, fuse({one, other, one, other}, command));
  compare_with_opencv();
}
