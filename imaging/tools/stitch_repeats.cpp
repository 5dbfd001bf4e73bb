#include "imaging/tools/stitch_repeats.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <opencv2/imgproc.hpp>

#include "imaging/tools/stitch_match.h"
#include "imaging/tools/wide_blur.h"

namespace {

// Returns the shifts by which the detail fits on itself, small ones first.
std::vector<cv::Point2f> shifts_onto_itself(const cv::Mat& detail) {
  constexpr double kAlike = 0.9;        // least correlation of the image and its shifted copy where they overlap
  constexpr double kLeastCommon = 0.2;  // share of the shifted image that must still overlap the unshifted one
  constexpr size_t kMost = 6;
  // Shifts of at most this many pixels don't count, since any large speck still fits on itself after such a small
  // shift. Of several shifts that differ by no more than this, only the best one is returned.
  const int same = cvRound(std::sqrt(static_cast<double>(detail.total())) / 20);
  const cv::Size most(detail.cols * 3 / 5, detail.rows * 3 / 5);
  if (std::min(most.width, most.height) <= same) return {};
  const cv::Size size(cv::getOptimalDFTSize(detail.cols + most.width),
                      cv::getOptimalDFTSize(detail.rows + most.height));
  cv::Mat padded = cv::Mat::zeros(size, CV_32F), common, squares;
  detail.copyTo(padded(cv::Rect({}, detail.size())));
  cv::dft(padded, common, 0, detail.rows);
  cv::mulSpectrums(common, common, common, 0, true);
  cv::dft(common, common, cv::DFT_INVERSE | cv::DFT_SCALE | cv::DFT_REAL_OUTPUT);
  cv::integral(detail.mul(detail), squares, CV_64F);
  const auto energy = [&](const cv::Rect& r) {
    return squares.at<double>(r.br()) - squares.at<double>(r.y, r.br().x) - squares.at<double>(r.br().y, r.x) +
           squares.at<double>(r.tl());
  };
  const cv::Point none(most.width, 2);  // the pixel of `alike` that stands for no shift
  cv::Mat_<float> alike = cv::Mat_<float>::zeros(none.y + most.height, 2 * most.width), areas = alike.clone();
  alike.forEach([&](float& pixel, const int* at) {
    const cv::Point shift = cv::Point(at[1], at[0]) - none;
    const cv::Rect there = cv::Rect({}, detail.size()) & cv::Rect(shift, detail.size());
    if (std::max(std::abs(shift.x), shift.y) <= same ||
        there.area() < kLeastCommon * static_cast<double>(detail.total()))
      return;
    const int x = shift.x < 0 ? shift.x + size.width : shift.x, y = shift.y < 0 ? shift.y + size.height : shift.y;
    areas(at[0], at[1]) = static_cast<float>(there.area());
    pixel = static_cast<float>(common.at<float>(y, x) / (std::sqrt(energy(there) * energy(there - shift)) + 1));
  });
  std::vector<cv::Point2f> result;
  while (result.size() < kMost) {
    cv::Point top;
    cv::minMaxLoc(alike.mul(areas), nullptr, nullptr, nullptr, &top, alike > kAlike);
    if (top.x < 0) break;
    result.push_back(peak(alike, top) - cv::Point2f(none));
    for (const cv::Point found : {top, 2 * none - top})
      alike(cv::Rect(found - cv::Point(same, same), cv::Size(2 * same + 1, 2 * same + 1)) &
            cv::Rect({}, alike.size())) = 0;
  }
  return result;
}

}  // namespace

std::vector<cv::Point2f> find_repeats(const cv::Mat& detail) {
  // Most images have no equal parts, and a small picture tells that quickly.
  constexpr double kSide = 139;
  const double smaller = std::min(1., kSide / std::sqrt(static_cast<double>(detail.total())));
  cv::Mat small = resized(detail, smaller, cv::INTER_AREA);
  // Without this blur, thin lines wouldn't fit on one another after a shift that isn't a whole number of pixels.
  cv::GaussianBlur(small, small, {}, 1);
  if (shifts_onto_itself(small).empty()) return {};
  return shifts_onto_itself(detail);
}

bool in_two_directions(const std::vector<cv::Point2f>& repeats) {
  constexpr double kTurned = 0.3;  // least sine of the angle between two directions that count as different
  return std::ranges::any_of(repeats, [&](const cv::Point2f& shift) {
    return std::abs(shift.cross(repeats[0])) > kTurned * cv::norm(shift) * cv::norm(repeats[0]);
  });
}

cv::Mat detail_without(const std::vector<cv::Point2f>& repeats, const cv::Mat& image) {
  constexpr double kNoise = 0.8, kLight = 60;
  constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();
  cv::Mat grey;
  cv::cvtColor(image, grey, cv::COLOR_BGR2GRAY);
  grey.convertTo(grey, CV_32F);
  cv::Mat light = grey.clone();
  wide_blur(light, 0, kLight);
  cv::GaussianBlur(grey, grey, {}, kNoise);
  grey -= light;
  std::vector<cv::Mat> others;  // copies of `grey`, moved by each shift forwards and backwards
  for (const cv::Point2f& shift : repeats)
    for (const float sign : {-1.f, 1.f})
      cv::warpAffine(grey, others.emplace_back(), cv::Matx23f(1, 0, sign * shift.x, 0, 1, sign * shift.y), grey.size(),
                     cv::INTER_CUBIC, cv::BORDER_CONSTANT, cv::Scalar::all(kUnknown));
  // Subtracts the repeating pattern from each pixel. The pattern's value there is the median of this pixel and of all
  // pixels that lie on it after the shifts, so a speck in one of them doesn't change it.
  cv::Mat rest(grey.size(), CV_32F, cv::Scalar(0));
  cv::parallel_for_(cv::Range(1, grey.rows - 1), [&](const cv::Range& rows) {
    std::vector<float> values;
    for (int y = rows.start; y < rows.end; ++y)
      for (int x = 1; x < grey.cols - 1; ++x) {
        values.assign(1, grey.at<float>(y, x));
        for (const cv::Mat& other : others)
          if (const float value = other.at<float>(y, x); !std::isnan(value)) values.push_back(value);
        if (values.size() == 1) continue;
        std::ranges::sort(values);
        const size_t n = values.size();
        rest.at<float>(y, x) = grey.at<float>(y, x) - (values[n / 2] + values[(n - 1) / 2]) / 2;
      }
  });
  return detail_of(rest);
}
