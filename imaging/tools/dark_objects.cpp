#include "imaging/tools/dark_objects.h"

#include <algorithm>
#include <array>
#include <functional>
#include <numeric>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "imaging/tools/contours.h"
#include "imaging/tools/margin.h"
#include "imaging/tools/opencv_run.h"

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

// Of two levels, whether as much of the first one's border is a step to the ground, and no shade.
bool as_sharp(const cv::Mat& grey, int level, int other, int ground) {
  constexpr int kReach = 4;  // pixels to both sides
  constexpr double kAlike = 0.05;
  cv::Mat smooth, steps;
  cv::blur(grey, smooth, {3, 3});
  cv::morphologyEx(smooth, steps, cv::MORPH_GRADIENT, cv::Mat(), {-1, -1}, kReach);
  const auto gradual_part = [&](int at) {
    cv::Mat border;
    cv::morphologyEx(smooth < at, border, cv::MORPH_GRADIENT, cv::Mat());
    const double length = std::max(1, cv::countNonZero(border));
    return cv::countNonZero(border & (steps < ground - at)) / length;
  };
  return gradual_part(level) <= gradual_part(other) + kAlike;
}

// The lowest level of the brighter pixels. inside: not 0 where pixels count; empty: all.
int otsu_level(const cv::Mat& grey, const cv::Mat& inside) {
  std::vector<uchar> levels;
  for (int y = 0; y < inside.rows; ++y)
    for (int x = 0; x < inside.cols; ++x)
      if (inside.at<uchar>(y, x)) levels.push_back(grey.at<uchar>(y, x));
  cv::Mat split;
  const double darkest =
      cv::threshold(inside.empty() ? grey : cv::Mat(levels), split, 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU);
  return static_cast<int>(darkest) + 1;
}

constexpr int kLevels = 256;

class Histogram {
 public:
  Histogram(const cv::Mat& grey, const cv::Mat& inside) {
    cv::Mat1f counts;
    cv::calcHist(std::vector{grey}, {0}, inside, counts, {kLevels}, {0, kLevels});
    std::partial_sum(counts.begin(), counts.end(), darker_.begin() + 1, std::plus<double>());
  }
  int median(int first, int end) const {
    const double half = (darker_[static_cast<size_t>(first)] + darker_[static_cast<size_t>(end)]) / 2;
    return static_cast<int>(std::ranges::lower_bound(darker_, half) - darker_.begin()) - 1;
  }
  // The level half way between the medians of both sides of this one.
  int half_way(int level) const { return (median(0, level) + median(level, kLevels)) / 2 + 1; }
  // Whether the level lies within the noise of the ground, which is as often brighter.
  bool noisy(int level, int ground) const {
    constexpr double kMostNoise = 0.1;
    const int as_bright = std::clamp(2 * ground - level, 0, kLevels);
    return darker_[kLevels] - darker_[static_cast<size_t>(as_bright)] >=
           kMostNoise * darker_[static_cast<size_t>(level)];
  }

 private:
  std::array<double, kLevels + 1> darker_{};  // pixels below each level
};

// The same, half way between the medians of both sides.
int level_between(const cv::Mat& grey, const cv::Mat& inside) {
  const Histogram levels(grey, inside);
  const auto settled = [&](int level) {
    for (int tries = 0; tries < kLevels; ++tries) {
      const int next = levels.half_way(level);
      if (next == level) break;
      level = next;
    }
    return level;
  };
  // There can be several such levels, one of them around the nuclei. That of the cells is the next one to the ground,
  // unless it lies within its noise or follows a shade.
  const int otsu = otsu_level(grey, inside), ground = levels.median(otsu, kLevels);
  const int level = settled((otsu + 3 * ground) / 4), other = settled(otsu);
  if (level == other || levels.noisy(level, ground)) return other;
  return as_sharp(grey, level, other, ground) ? level : other;
}

// Paler objects end nearer to the ground than the others: half way between their own median and that around them.
void complete_pale_ones(cv::Mat& objects, const cv::Mat& grey, int level) {
  constexpr int kSmallest = 19;  // fewer pixels tell nothing
  cv::Mat places, sizes, middles;
  cv::connectedComponentsWithStats(objects, places, sizes, middles, 8);
  for (int i = 1; i < sizes.rows; ++i) {
    stop_if_cancelled();
    const int* const size = sizes.ptr<int>(i);
    if (size[cv::CC_STAT_AREA] < kSmallest) continue;
    const int width = size[cv::CC_STAT_WIDTH], height = size[cv::CC_STAT_HEIGHT], around = std::max(width, height) / 2;
    const cv::Rect box = cv::Rect(size[cv::CC_STAT_LEFT] - around, size[cv::CC_STAT_TOP] - around, width + 2 * around,
                                  height + 2 * around) &
                         cv::Rect({}, grey.size());
    const cv::Mat here = grey(box), own = places(box) == i, with_ground = own | (here >= level);
    const Histogram levels(here, with_ground);
    const int own_level = levels.half_way(level);
    if (own_level <= level || levels.noisy(own_level, levels.median(level, kLevels))) continue;
    cv::Mat parts;
    cv::connectedComponents(with_ground & (here < own_level), parts, 8);
    double part = 0;
    cv::minMaxLoc(parts, nullptr, &part, nullptr, nullptr, own);
    objects(box).setTo(255, parts == part);
  }
}

// Not 0 where a panorama has a picture. Empty: everywhere, also where objects are as black as a margin would be.
cv::Mat without_margin(const cv::Mat& grey) {
  const cv::Mat margin = margin_of(grey);
  if (margin.empty()) return {};
  const cv::Mat picture = ~margin;
  double darkest, brightest;
  cv::minMaxLoc(grey, &darkest, &brightest, nullptr, nullptr, picture);
  return darkest > 0 && darkest < brightest ? picture : cv::Mat();
}

}  // namespace

cv::Mat dark_objects(const cv::Mat& grey, Threshold how) {
  const cv::Mat picture = without_margin(grey);
  Contour field;
  const auto darker = [&](const cv::Mat& inside) {
    const int level = how == Threshold::Otsu ? otsu_level(grey, inside) : level_between(grey, inside);
    cv::Mat objects = grey < level;
    if (!picture.empty()) objects &= picture;
    field = take_surround_away(objects);
    if (how == Threshold::Between) complete_pale_ones(objects, grey, level);
    return objects;
  };
  cv::Mat objects = darker(picture);
  if (field.empty()) return objects;
  cv::Mat again = darker(painted(field, grey.size()));
  return field.empty() ? objects : again;
}
