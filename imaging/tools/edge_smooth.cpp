#include "imaging/tools/edge_smooth.h"

#include <cmath>

#include "imaging/tools/opencv_run.h"
#include "imaging/tools/strips.h"
#include "platform/parallel.h"
#include "platform/row_function.h"

namespace {

using Line = Strips<float>::Element;
constexpr int kLines = Strips<float>::kLines;

// Returns the distance of each pixel from the pixel before it in its row or column. The more their colours differ, the
// larger is the distance.
cv::Mat distances(const std::vector<cv::Mat>& planes, bool columns, float scale) {
  cv::Mat result(planes[0].size(), CV_32F);
  platform::for_rows(result.rows, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      stop_if_cancelled();
      float* out = result.ptr<float>(y);
      std::fill_n(out, result.cols, 0.f);
      const int start = columns ? 0 : 1;
      if (!columns || y > 0) {
        for (const cv::Mat& plane : planes) {
          const float* p = plane.ptr<float>(y);
          const float* before = columns ? plane.ptr<float>(y - 1) : p - 1;
          for (int x = start; x < result.cols; ++x) out[x] += std::abs(p[x] - before[x]);
        }
      }
      for (int x = 0; x < result.cols; ++x) out[x] = 1 + scale * out[x];
    }
  });
  return result;
}

// Smooths the lines of a strip by running along them and back. On the way, each pixel is drawn towards the pixel that
// was passed before it. `keep` tells how far: 0 leaves the pixel as it is, and 1 gives it the value of that other
// pixel.
ROW_FUNCTION void recurse(float* line, const float* keep, int length) {
  using Element [[gnu::vector_size(64)]] = float;
  auto* p = reinterpret_cast<Element*>(line);
  const auto* k = reinterpret_cast<const Element*>(keep);
  for (int i = 1; i < length; ++i) p[i] += (p[i - 1] - p[i]) * k[i];
  for (int i = length - 2; i >= 0; --i) p[i] += (p[i + 1] - p[i]) * k[i + 1];
}

// Replaces each pixel by the mean of the pixels in its line that are at most `radius` away. `distance` has the distance
// of each pixel from the one before it.
void average(Line* line, const Line* distance, int length, int lines, double radius, std::vector<double>& place,
             std::vector<float>& out) {
  place.resize(static_cast<size_t>(length));
  out.resize(static_cast<size_t>(length));
  for (int l = 0; l < lines; ++l) {
    double at = 0;
    for (int i = 0; i < length; ++i) place[static_cast<size_t>(i)] = at += distance[i][l];
    double sum = 0;
    int low = 0, high = 0;
    for (int i = 0; i < length; ++i) {
      const double here = place[static_cast<size_t>(i)];
      while (high < length && place[static_cast<size_t>(high)] <= here + radius) sum += line[high++][l];
      while (place[static_cast<size_t>(low)] <= here - radius) sum -= line[low++][l];
      out[static_cast<size_t>(i)] = static_cast<float>(sum / (high - low));
    }
    for (int i = 0; i < length; ++i) line[i][l] = out[static_cast<size_t>(i)];
  }
}

}  // namespace

void smooth_between_edges(std::vector<cv::Mat>& planes, bool normalized_convolution, float sigma_s, float sigma_r) {
  constexpr int kRounds = 3;
  // The distance of each pixel from the one before it, in its row and in its column. Without normalized_convolution,
  // the loop replaces the distances by the values that recurse() takes as `keep`.
  cv::Mat along[2];
  for (int d = 0; d < 2; ++d) along[d] = distances(planes, d == 1, sigma_s / sigma_r);
  for (int round = 0; round < kRounds; ++round) {
    const double sigma =
        sigma_s * std::sqrt(3.0) * std::pow(2.0, kRounds - 1 - round) / std::sqrt(std::pow(4.0, kRounds) - 1);
    if (!normalized_convolution) {
      // Each round halves the sigma, which squares the shares. So only the first round has to compute powers.
      const auto log_share = static_cast<float>(-std::sqrt(2.0) / sigma);
      for (cv::Mat& m : along) {
        platform::for_rows(m.rows, [&](int first, int last) {
          for (int y = first; y < last; ++y) {
            stop_if_cancelled();
            float* p = m.ptr<float>(y);
            for (int x = 0; x < m.cols; ++x) {
              const float share = round == 0 ? std::exp(log_share * p[x]) : p[x] * p[x];
              p[x] = share < 1e-12f ? 0 : share;  // keeps out denormal numbers, with which processors are slow
            }
          }
        });
      }
    }
    for (int d = 0; d < 2; ++d) {
      const Strips<float> weights(along[d], d == 1);
      platform::for_rows(weights.count, [&](int first, int last) {
        const auto length = static_cast<size_t>(weights.length);
        cv::AutoBuffer<uchar, 1> memory(sizeof(Line) * (2 * length + 1));
        auto* line = reinterpret_cast<Line*>(cv::alignPtr(memory.data(), sizeof(Line)));
        Line* weight = line + length;
        std::vector<double> place;
        std::vector<float> out;
        for (int strip = first; strip < last; ++strip) {
          stop_if_cancelled();
          weights.read(strip, weight);
          for (cv::Mat& plane : planes) {
            const Strips<float> strips(plane, d == 1);
            strips.read(strip, line);
            if (normalized_convolution) {
              average(line, weight, weights.length, std::min(kLines, weights.lines - strip * kLines),
                      std::sqrt(3.0) * sigma, place, out);
            } else {
              recurse(*line, *weight, weights.length);
            }
            strips.write(strip, line);
          }
        }
      });
    }
  }
}
