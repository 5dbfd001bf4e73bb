// Adaptive multi-scale retinex: compares the brightness of each pixel with the mean brightness around it, for areas of
// three sizes. The pixel's own brightness tells how much each size counts.
#include <array>
#include <cmath>
#include <mutex>
#include <opencv2/imgproc.hpp>

#include "imaging/tools/filters.h"
#include "imaging/tools/image_filter.h"
#include "imaging/tools/opencv_run.h"
#include "imaging/tools/wide_blur.h"
#include "platform/parallel.h"

namespace {

using Levels = std::array<double, 256>;

template <class F>
void for_pixels(const cv::Mat& m, F&& f) {  // Calls f(y, x) for each pixel.
  platform::for_rows(m.rows, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      stop_if_cancelled();
      for (int x = 0; x < m.cols; ++x) f(y, x);
    }
  });
}

// Returns for each pixel the logarithm of a ratio: the brightness of the pixel, divided by the mean brightness around
// it.
cv::Mat amsr_single_scale_retinex(const cv::Mat& plane, double sigma) {
  Levels logs;
  for (int v = 0; v < 256; ++v) logs[static_cast<size_t>(v)] = std::log(std::max(v, 1));
  cv::Mat result;
  plane.convertTo(result, CV_64F);
  wide_blur(result, 0, sigma);
  for_pixels(plane, [&](int y, int x) {
    double& r = result.at<double>(y, x);
    r = logs[plane.at<uchar>(y, x)] - std::log(std::max(r, 1.0));
  });
  return result;
}

// Returns the values that would stand at these places if all values were sorted.
std::array<double, 2> values_at(const cv::Mat& m, std::array<int64_t, 2> places) {
  constexpr int kBins = 1 << 16;
  double least, most;
  cv::minMaxLoc(m, &least, &most);
  if (least == most) return {least, least};
  const double scale = (kBins - 1) / (most - least);
  const auto bin_of = [&](double v) { return static_cast<size_t>((v - least) * scale); };
  std::vector<int64_t> counts(kBins);
  std::mutex lock;
  platform::for_rows(m.rows, 64, [&](int first, int last) {
    std::vector<int64_t> own(kBins);
    for (int y = first; y < last; ++y)
      for (int x = 0; x < m.cols; ++x) ++own[bin_of(m.at<double>(y, x))];
    const std::lock_guard hold(lock);
    for (size_t i = 0; i < kBins; ++i) counts[i] += own[i];
  });
  std::array<double, 2> result;
  for (size_t i = 0; i < 2; ++i) {
    stop_if_cancelled();
    size_t bin = 0;
    int64_t place = places[i];
    while (place >= counts[bin]) place -= counts[bin++];
    std::vector<double> few;
    for (int y = 0; y < m.rows; ++y)
      for (int x = 0; x < m.cols; ++x)
        if (bin_of(m.at<double>(y, x)) == bin) few.push_back(m.at<double>(y, x));
    std::nth_element(few.begin(), few.begin() + place, few.end());
    result[i] = few[static_cast<size_t>(place)];
  }
  return result;
}

// Stretches the values to 0..255. The lowest hundredth of all values becomes 0, and the highest hundredth 255.
void amsr_percentile_stretch(cv::Mat& m) {
  const auto total = static_cast<int64_t>(m.total());
  const auto cut = static_cast<int64_t>(static_cast<float>(total) * 1.f / 100.f);
  const auto [low, high] = values_at(m, {cut, total - cut - 1});
  for_pixels(m, [&, low = low, high = high](int y, int x) {
    double& v = m.at<double>(y, x);
    v = low >= high ? high : std::clamp((v - low) * 255 / (high - low), 0.0, 255.0);
  });
}

// Returns for each brightness how much it belongs to the band around `centre`: 1 at the centre, and less farther away.
Levels amsr_band_weight(int centre) {
  constexpr float kFactor = -1.f / 2048;  // gives the band a standard deviation of 32 levels
  Levels weights;
  for (int v = 0; v < 256; ++v)
    weights[static_cast<size_t>(v)] = std::exp((v - centre) * (v - centre) * double{kFactor});
  return weights;
}

void amsr_mat(const cv::Mat& from, cv::Mat& to) {
  // Middle-dark pixels mostly take the fine scale, middle-bright pixels the medium one, and the others the coarse one.
  struct Scale {
    double sigma;
    Levels weights;
  };
  Scale scales[] = {{15, amsr_band_weight(96)}, {80, amsr_band_weight(160)}, {250, amsr_band_weight(32)}};
  const Levels bright = amsr_band_weight(224);
  for (size_t v = 0; v < 256; ++v) scales[2].weights[v] = std::max(scales[2].weights[v], bright[v]);

  cv::Mat sum;
  from.convertTo(sum, CV_64F);
  for (const Scale& scale : scales) {
    cv::Mat stretched = amsr_single_scale_retinex(from, scale.sigma);
    amsr_percentile_stretch(stretched);
    for_pixels(from, [&](int y, int x) {
      sum.at<double>(y, x) += scale.weights[from.at<uchar>(y, x)] * stretched.at<double>(y, x);
    });
  }
  Levels whole;
  for (size_t v = 0; v < 256; ++v) whole[v] = 1 + scales[0].weights[v] + scales[1].weights[v] + scales[2].weights[v];
  for_pixels(from, [&](int y, int x) {
    to.at<uchar>(y, x) = cv::saturate_cast<uchar>(sum.at<double>(y, x) / whole[from.at<uchar>(y, x)]);
  });
}

}  // namespace

Result ipex_amsr(PackedDib& image) {
  return filter_plane(image, {cv::COLOR_BGR2HSV, cv::COLOR_HSV2BGR, 2}, amsr_mat);
}
