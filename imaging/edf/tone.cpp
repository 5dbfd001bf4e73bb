#include "imaging/edf/tone.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "platform/parallel.h"

namespace {

constexpr int kColumns = 16, kRows = 12;  // size of the small copies of the images

// Returns how much the images change in the course of the stack, compared with the contrast of their mean. Steady
// changes and shifts don't count, since they come from a picture that drifts, grows or shakes.
double unrest(const std::vector<cv::Mat1d>& images) {
  const auto count = static_cast<double>(images.size());
  const auto time = [&](size_t i) { return static_cast<double>(i) - (count - 1) / 2; };
  cv::Mat1d mean(kRows, kColumns, 0.), trend(kRows, kColumns, 0.), across, up;
  for (size_t i = 0; i < images.size(); ++i) {
    mean += images[i] / count;
    trend += images[i] * (time(i) * 12 / (count * (count * count - 1)));
  }
  const auto remove = [](const cv::Mat1d& part, cv::Mat1d& from) {
    from -= part * (from.dot(part) / (part.dot(part) + 1e-12));
  };
  cv::Sobel(mean, across, -1, 1, 0);
  cv::Sobel(mean, up, -1, 0, 1);
  remove(across, up);
  double changes = 0;
  for (size_t i = 0; i < images.size(); ++i) {
    cv::Mat1d change = images[i] - mean - trend * time(i);
    remove(across, change);
    remove(up, change);
    changes += change.dot(change);
  }
  const cv::Mat1d contrast = mean - 1;
  return changes / contrast.dot(contrast);
}

}  // namespace

void EdfTone::add(const PackedDib& image) {
  static const auto kLight = [] {
    std::array<double, 3 * 255 + 1> light;
    for (size_t i = 0; i < light.size(); ++i) light[i] = edf_light(static_cast<float>(i) / (light.size() - 1));
    return light;
  }();
  constexpr int kFiner = 4;  // `levels` and `light` have this many times as many columns and rows as the small copies
  const DibView in = image.view();
  // About 100,000 pixels are enough. They lie at different columns in each row, since the blur beside a vertical edge
  // could fall between the columns of a regular grid.
  const int apart = static_cast<int>(1 + int64_t{in.width} * in.height / 100000);
  cv::Mat1d levels(kRows * kFiner, kColumns * kFiner, 0.), light = levels.clone();
  platform::for_rows(levels.rows, [&](int first, int last) {
    for (int row = first; row < last; ++row)
      for (int y = in.height * row / levels.rows; y < in.height * (row + 1) / levels.rows; ++y) {
        const uint8_t* pixels = in.row(y);
        for (int x = static_cast<int>(std::fmod(0.618034 * y, 1) * apart); x < in.width; x += apart) {
          const int level = pixels[3 * x] + pixels[3 * x + 1] + pixels[3 * x + 2], column = x * levels.cols / in.width;
          levels(row, column) += level;
          light(row, column) += kLight[static_cast<size_t>(level)];
        }
      }
  });
  for (const auto& [sums, images] : {std::pair(&levels, &levels_), {&light, &light_}}) {
    // Without these two blurs, a detail that moves only slightly, but from one pixel of a small copy into the next,
    // would count as a change.
    cv::Mat1d small;
    cv::GaussianBlur(*sums, *sums, {}, kFiner / 2., 0, cv::BORDER_REFLECT);
    cv::resize(*sums, small, {kColumns, kRows}, 0, 0, cv::INTER_AREA);
    cv::GaussianBlur(small, small, {}, 2, 0, cv::BORDER_REFLECT);
    images->push_back(small / std::max(cv::mean(small)[0], 1e-9));
  }
}

// Blur spreads light, but takes none away. So if the images are gamma-encoded, the small copies in light_ hardly change
// with the focus, while those in levels_ do.
bool EdfTone::gamma_encoded() const {
  constexpr double kClearly = 3;
  return levels_.size() > 2 && kClearly * unrest(light_) < unrest(levels_);
}
