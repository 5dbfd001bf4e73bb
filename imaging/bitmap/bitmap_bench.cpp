// Measures the engine with an image of 20 megapixels and 24 bits, on all processors. Compares it with the same
// operations of OpenCV, and with a plain copy on one processor.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <opencv2/imgproc.hpp>
#include <random>

#include "imaging/bitmap/bridge.h"
#include "imaging/bitmap/engine.h"
#include "platform/testing/timing.h"

namespace {

constexpr int kWidth = 5472, kHeight = 3648;

// Runs both functions in turn, so that a busy moment of the machine slows down both. The best run of each counts.
void compare(const char* name, int rounds, const std::function<void()>& own, const std::function<void()>& other) {
  double best = 1e9, best_other = 1e9;
  own();
  other();
  for (int i = 0; i < rounds; ++i) {
    best = std::min(best, time_ms(own));
    best_other = std::min(best_other, time_ms(other));
  }
  printf("%.1f ms against %.1f ms\nratio: dib %s = %.3f\n", best, best_other, name, best / best_other);
}

// Returns a picture with areas, edges and noise.
PackedDib picture() {
  PackedDib image = PackedDib::create(kWidth, kHeight, 24);
  const DibEdit edit = image.edit();
  std::minstd_rand random(1);
  for (int y = 0; y < kHeight; ++y)
    for (int i = 0; i < 3 * kWidth; ++i) {
      const int area = (i / 3 / 97 * 31 + y / 61 * 47 + i % 3 * 40) % 200;
      edit.row(y)[i] = static_cast<uint8_t>(area + static_cast<int>(random() >> 16) % 40);
    }
  return image;
}

}  // namespace

int main() {
  const PackedDib image = picture();
  const cv::Mat matrix = ipex_mat_from_dib(image);
  cv::Mat out = matrix.clone();

  const DibKernel& gauss = *dib_builtin_kernel("gauss 7x7");
  cv::Mat weights(7, 7, CV_32F);
  for (size_t i = 0; i < gauss.points.size(); ++i)
    weights.at<float>(3 - gauss.points[i].y, 3 + gauss.points[i].x) = static_cast<float>(gauss.weights[i]) / 140;
  const auto must = [](Result result) {
    if (result == Result::Done) return;
    std::puts("no memory");
    std::exit(1);
  };
  const auto on_copy = [&](const Change& run) {
    return [&, run] {
      PackedDib copy = image;
      must(run(copy));
    };
  };
  compare("convolve7/opencv", 8, on_copy([&](PackedDib& i) { return dib_convolve(i, gauss, 1, 10); }),
          [&] { cv::filter2D(matrix, out, -1, weights); });
  compare("median7/opencv", 2, on_copy([](PackedDib& i) { return dib_rank_filter(i, 7, 1, 50); }),
          [&] { cv::medianBlur(matrix, out, 7); });

  const DibKernel& circle = *dib_builtin_kernel("Circle 11x11");
  const cv::Mat ellipse = cv::getStructuringElement(cv::MORPH_ELLIPSE, {11, 11});
  compare("erode11/opencv", 12, on_copy([&](PackedDib& i) { return dib_erode(i, circle, 1); }),
          [&] { cv::erode(matrix, out, ellipse); });

  PackedDib turned = image;
  must(dib_rotate(turned, 30, kDibBilinear));
  const cv::Size canvas(turned.width(), turned.height());
  cv::Mat turn = cv::getRotationMatrix2D({kWidth / 2.0f, kHeight / 2.0f}, 30, 1);
  turn.at<double>(0, 2) += (canvas.width - kWidth) / 2.0;
  turn.at<double>(1, 2) += (canvas.height - kHeight) / 2.0;
  cv::Mat turned_matrix(canvas, CV_8UC3);
  compare("rotate/opencv", 12, on_copy([](PackedDib& i) { return dib_rotate(i, 30, kDibBilinear); }), [&] {
    cv::warpAffine(matrix, turned_matrix, turn, canvas, cv::INTER_LINEAR, cv::BORDER_CONSTANT, cv::Scalar::all(255));
  });

  DibCurves curves;
  for (int c = 0; c < 4; ++c)
    for (int i = 0; i < 256; ++i)
      curves[static_cast<size_t>(c)][static_cast<size_t>(i)] = i * i / 255 + c * (255 - i) / 9;
  PackedDib own = PackedDib::import(image.block());  // has pixels of its own, so that changing them copies nothing
  const size_t size = image.view().stride * kHeight;
  const std::function<void()> tables[] = {[&] { must(dib_brightness(own, 20)); },
                                          [&] { must(dib_apply_curves(own, curves)); }, [&] { must(dib_invert(own)); }};
  compare(
      "table/copy", 15,  // The three operations together are compared with three copies.
      [&] {
        for (const auto& run : tables) run();
      },
      [&] {
        for (int i = 0; i < 3; ++i) memcpy(out.data, image.view().rows, size);
      });
}
