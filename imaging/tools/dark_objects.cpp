#include "imaging/tools/dark_objects.h"

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "imaging/tools/contours.h"

namespace {

cv::Mat painted(const Contour& outline, const cv::Size& size) {
  cv::Mat area(size, CV_8U, cv::Scalar(0));
  cv::fillConvexPoly(area, outline, cv::Scalar(255));
  return area;
}

// A surround holds all four corners, and the field that it leaves is large and convex; what tissue leaves isn't. Cells
// that touch it stay. The result is the outline of the field, or nothing, and then the objects are as before.
Contour take_surround_away(cv::Mat& objects) {
  constexpr double kLeastField = 1 / 8., kMostOverlap = 1 / 4.;  // parts of the picture, and of the surround
  constexpr double kRim = 0.02;                                  // part of the field that is uneven at its edge
  const cv::Point corners[] = {
      {0, 0}, {objects.cols - 1, 0}, {0, objects.rows - 1}, {objects.cols - 1, objects.rows - 1}};
  for (const cv::Point& corner : corners)
    if (!objects.at<uchar>(corner)) return {};
  cv::Mat marked = objects.clone();
  constexpr int kSurround = 128;
  for (const cv::Point& corner : corners) {
    if (marked.at<uchar>(corner) != kSurround) cv::floodFill(marked, corner, cv::Scalar(kSurround), nullptr, {}, {}, 8);
  }
  const cv::Mat surround = marked == kSurround;
  Contour field;
  double largest = kLeastField * static_cast<double>(objects.total());
  for_each_contour(~surround, false, [&](const Contour& outline) {
    if (const double area = cv::contourArea(outline); area > largest) {
      largest = area;
      field = outline;
    }
  });
  if (field.empty()) return {};
  cv::convexHull(Contour(field), field);
  if (cv::countNonZero(surround & painted(field, objects.size())) > kMostOverlap * cv::countNonZero(surround))
    return {};

  Contour within;
  const cv::Rect box = cv::boundingRect(field);
  const cv::Point middle = (box.tl() + box.br()) / 2;
  for (const cv::Point& p : field) within.push_back(middle + cv::Point((1 - kRim) * cv::Point2d(p - middle)));
  objects.setTo(0, surround & ~painted(within, objects.size()));
  return field;
}

using Sums = std::array<double, 257>;  // of all lower levels

Sums pixels_of(const cv::Mat& grey, const cv::Mat& inside) {
  cv::Mat1f counts;
  cv::calcHist(std::vector{grey}, {0}, inside, counts, {256}, {0, 256});
  Sums pixels{};
  std::partial_sum(counts.begin(), counts.end(), pixels.begin() + 1, std::plus<double>());
  return pixels;
}

// The lowest level of the brighter pixels; 0: all are alike.
int otsu_level(const Sums& pixels) {
  Sums light{};
  for (size_t i = 1; i < light.size(); ++i)
    light[i] = light[i - 1] + static_cast<double>(i - 1) * (pixels[i] - pixels[i - 1]);
  const double all = pixels.back();
  size_t level = 0;
  double best = 0;  // of the variance between both sides
  for (size_t i = 1; i < 256; ++i) {
    const double apart = light[i] * all - light.back() * pixels[i];
    const double variance = apart * apart / std::max(1., pixels[i] * (all - pixels[i]));
    if (variance <= best) continue;
    best = variance;
    level = i;
  }
  return static_cast<int>(level);
}

// The same, half way between the medians of both sides.
int level_between(const Sums& pixels) {
  const auto median = [&](int first, int end) {
    const double half = (pixels[static_cast<size_t>(first)] + pixels[static_cast<size_t>(end)]) / 2;
    return static_cast<int>(std::ranges::lower_bound(pixels, half) - pixels.begin()) - 1;
  };
  int level = otsu_level(pixels);
  for (int tries = 0; tries < 256 && level > 0; ++tries) {
    const int next = (median(0, level) + median(level, 256)) / 2 + 1;
    if (next == level) break;
    level = next;
  }
  return level;
}

}  // namespace

cv::Mat dark_objects(const cv::Mat& grey, Threshold how) {
  const auto darker = [&](const cv::Mat& inside) {
    const Sums pixels = pixels_of(grey, inside);
    return cv::Mat(grey < (how == Threshold::Otsu ? otsu_level(pixels) : level_between(pixels)));
  };
  cv::Mat objects = darker({});
  const Contour field = take_surround_away(objects);
  if (field.empty()) return objects;
  cv::Mat again = darker(painted(field, grey.size()));
  return take_surround_away(again).empty() ? objects : again;
}
