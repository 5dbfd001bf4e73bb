#include "imaging/tools/depths.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "platform/row_function.h"

namespace {

constexpr int kFar = 1 << 29;
constexpr int kSide = kDepthSteps, kAslant = 23, kKnight = 36;  // the ways to the next pixels, as in chess
constexpr int kFrame = 2;

// By way of the two rows before it.
ROW_FUNCTION void come_nearer(int* __restrict row, const int* __restrict next, const int* __restrict second,
                              int count) {
  for (int x = 0; x < count; ++x) {
    const int aslant = std::min(next[x - 1], next[x + 1]) + kAslant;
    const int knight = std::min(std::min(next[x - 2], next[x + 2]), std::min(second[x - 1], second[x + 1])) + kKnight;
    row[x] = std::min(std::min(row[x], next[x] + kSide), std::min(aslant, knight));
  }
}

// Where the deepest line runs between pixels, it is deeper than both.
ROW_FUNCTION void reach_crest(int* __restrict crests, const int* __restrict above, const int* __restrict row,
                              const int* __restrict below, int count) {
  for (int x = 0; x < count; ++x) {
    const int beside = std::min(row[x - 1] + row[x + 1], above[x] + below[x]) / 2 + kSide;
    const int aslant = std::min(above[x - 1] + below[x + 1], above[x + 1] + below[x - 1]) / 2 + kAslant;
    crests[x] = std::clamp(std::min(beside, aslant), row[x], row[x] + kSide);
  }
}

}  // namespace

cv::Mat depths_of(const cv::Mat& mask, const Shades& shades) {
  cv::Mat rim;
  cv::erode(mask, rim, cv::Mat());
  cv::bitwise_xor(mask, rim, rim);
  std::vector<cv::Point> edge;
  cv::findNonZero(rim, edge);
  if (edge.empty()) return {};
  cv::Mat framed(mask.rows + 2 * kFrame, mask.cols + 2 * kFrame, CV_32S, cv::Scalar(kFar));
  cv::Mat depths = framed(cv::Rect({kFrame, kFrame}, mask.size()));
  for (const cv::Point& p : edge) {
    const double inner = shades.border - shades.grey.at<uchar>(p);
    int& depth = depths.at<int>(p);
    for (int y = std::max(p.y - 1, 0); y <= std::min(p.y + 1, mask.rows - 1); ++y)
      for (int x = std::max(p.x - 1, 0); x <= std::min(p.x + 1, mask.cols - 1); ++x) {
        if (mask.at<uchar>(y, x)) continue;
        const double outer = shades.grey.at<uchar>(y, x) - shades.border;
        const double part = inner > 0 && outer > 0 ? inner / (inner + outer) : 0.5;
        depth = std::min(depth, std::max(1, cvRound(part * (x == p.x || y == p.y ? kSide : kAslant))));
      }
  }
  // Ways across the ground are longer than those to the border, so it needs no care.
  for (int y = 0; y < mask.rows; ++y) {
    int* const row = depths.ptr<int>(y);
    come_nearer(row, framed.ptr<int>(y + 1) + kFrame, framed.ptr<int>(y) + kFrame, mask.cols);
    for (int x = 1; x < mask.cols; ++x) row[x] = std::min(row[x], row[x - 1] + kSide);
  }
  for (int y = mask.rows - 1; y >= 0; --y) {
    int* const row = depths.ptr<int>(y);
    come_nearer(row, framed.ptr<int>(y + 3) + kFrame, framed.ptr<int>(y + 4) + kFrame, mask.cols);
    for (int x = mask.cols - 2; x >= 0; --x) row[x] = std::min(row[x], row[x + 1] + kSide);
  }
  depths.setTo(-kSide / 2, mask == 0);
  cv::Mat crests(mask.size(), CV_32S);
  for (int y = 0; y < mask.rows; ++y) {
    const auto row = [&](int at) { return framed.ptr<int>(y + at + kFrame) + kFrame; };
    reach_crest(crests.ptr<int>(y), row(-1), row(0), row(1), mask.cols);
  }
  return crests;
}
