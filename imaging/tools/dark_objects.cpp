#include "imaging/tools/dark_objects.h"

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

double threshold_within(const Contour& outline, const cv::Mat& grey) {
  const cv::Mat inside = painted(outline, grey.size());
  std::vector<uchar> levels;
  levels.reserve(static_cast<size_t>(cv::countNonZero(inside)));
  for (int y = 0; y < grey.rows; ++y) {
    const uchar *const level = grey.ptr(y), *const in = inside.ptr(y);
    for (int x = 0; x < grey.cols; ++x)
      if (in[x]) levels.push_back(level[x]);
  }
  return cv::threshold(levels, levels, 0, 255, cv::THRESH_BINARY | cv::THRESH_OTSU);
}

}  // namespace

cv::Mat dark_objects(const cv::Mat& grey) {
  cv::Mat objects, again;
  cv::threshold(grey, objects, 0, 255, cv::THRESH_BINARY_INV | cv::THRESH_OTSU);
  const Contour field = take_surround_away(objects);
  if (field.empty()) return objects;
  cv::threshold(grey, again, threshold_within(field, grey), 255, cv::THRESH_BINARY_INV);
  return take_surround_away(again).empty() ? objects : again;
}
