#include <cmath>
#include <opencv2/imgproc.hpp>

#include "imaging/tools/edge_smooth.h"
#include "imaging/tools/filters.h"
#include "imaging/tools/image_filter.h"
#include "imaging/tools/opencv_run.h"
#include "imaging/tools/wide_blur.h"
#include "platform/parallel.h"
#include "platform/row_function.h"

namespace {

void local_color_correction_mat(const cv::Mat& from, cv::Mat& to, int strength) {
  cv::Mat surroundings;
  from.convertTo(surroundings, CV_32F, 1 / 255.0);
  wide_blur(surroundings, 2 * (strength * (std::min(from.rows, from.cols) - 1) / 200) + 1, 0);
  platform::for_rows(from.rows, [&](int first, int last) {
    for (int y = first; y < last; ++y) {
      stop_if_cancelled();
      const uchar* in = from.ptr(y);
      const float* around = surroundings.ptr<float>(y);
      uchar* out = to.ptr(y);
      for (int x = 0; x < from.cols; ++x) {
        const auto exponent = static_cast<float>(std::exp2(2.0 * around[x] - 1));
        out[x] = cv::saturate_cast<uchar>(std::pow(static_cast<float>(in[x]) / 255, exponent) * 255);
      }
    }
  });
}

// Sharpens a row: enlarges its differences from the blurred image, except those below the threshold.
ROW_FUNCTION void sharpen_row(const uint8_t* in, const uint8_t* blurred, int count, int threshold, int amount,
                              uint8_t* out) {
  for (int i = 0; i < count; ++i) {
    const int difference = in[i] - blurred[i], more = std::abs(difference) < threshold ? 0 : difference * amount;
    out[i] = static_cast<uint8_t>(std::clamp(in[i] + more, 0, 255));
  }
}

void unsharp_mask_mat(const cv::Mat& from, cv::Mat& to, int radius, int threshold, int amount) {
  cv::Mat blurred;
  cv::GaussianBlur(from, blurred, cv::Size(), std::max(radius, 1));
  platform::for_rows(from.rows, [&](int first, int last) {
    for (int y = first; y < last; ++y)
      sharpen_row(from.ptr(y), blurred.ptr(y), from.cols * from.channels(), threshold, amount, to.ptr(y));
  });
}

}  // namespace

Result ipex_edge_preserving_smooth(PackedDib& image, SmoothKind kind, int sigma_s, int sigma_r) {
  if (sigma_s <= 0 || sigma_r <= 0) return Result::Unchanged;
  return filter_image(image, [&](const cv::Mat& from, cv::Mat& to) {
    // The planes are converted one by one, so that the work can be stopped in between.
    std::vector<cv::Mat> planes;
    cv::split(from, planes);
    for (cv::Mat& plane : planes) plane.convertTo(plane, CV_32F, 1 / 255.0);
    smooth_between_edges(planes, kind == kSmoothNormalizedConvolution, static_cast<float>(sigma_s),
                         static_cast<float>(sigma_r) / 100);
    for (cv::Mat& plane : planes) plane.convertTo(plane, CV_8U, 255);
    cv::merge(planes, to);
  });
}

Result ipex_detail_enhance(PackedDib& image, int sigma_s, int sigma_r) {
  if (sigma_s <= 0 || sigma_r <= 0) return Result::Unchanged;
  return filter_image(image, [&](const cv::Mat& from, cv::Mat& to) {
    cv::Mat colours;
    from.convertTo(colours, CV_32F, 1 / 255.0);
    cv::cvtColor(colours, colours, cv::COLOR_BGR2Lab);
    cv::Mat lightness;
    cv::extractChannel(colours, lightness, 0);
    lightness /= 255;
    std::vector<cv::Mat> smooth = {lightness.clone()};
    smooth_between_edges(smooth, false, static_cast<float>(sigma_s), static_cast<float>(sigma_r) / 100);
    // This adds twice what the smoothing took away.
    cv::addWeighted(lightness, 3 * 255, smooth[0], -2 * 255, 0, lightness);
    cv::insertChannel(lightness, colours, 0);
    cv::cvtColor(colours, colours, cv::COLOR_Lab2BGR);
    colours.convertTo(to, CV_8U, 255);
  });
}

Result ipex_local_color_correction(PackedDib& image, int strength) {
  return filter_plane(image, {cv::COLOR_BGR2HSV, cv::COLOR_HSV2BGR, 2},
                      [&](const cv::Mat& from, cv::Mat& to) { local_color_correction_mat(from, to, strength); });
}

Result ipex_clahe(PackedDib& image, int strength) {
  return filter_plane(image, {cv::COLOR_BGR2Lab, cv::COLOR_Lab2BGR, 0}, [&](const cv::Mat& from, cv::Mat& to) {
    cv::createCLAHE(strength / 20.0, cv::Size(8, 8))->apply(from, to);
  });
}

Result ipex_unsharp_mask(PackedDib& image, int radius, int threshold, int amount) {
  return filter_image(image,
                      [&](const cv::Mat& from, cv::Mat& to) { unsharp_mask_mat(from, to, radius, threshold, amount); });
}

Result ipex_laplacian_sharpen(PackedDib& image) {
  return filter_image(image, [](const cv::Mat& from, cv::Mat& to) {
    const cv::Matx<schar, 3, 3> kernel(0, -1, 0, -1, 5, -1, 0, -1, 0);
    cv::filter2D(from, to, -1, kernel);
  });
}
