#include "app/process/cvtools/stitch_match.h"

#include <opencv2/features2d.hpp>
#include <opencv2/imgproc.hpp>

#include "app/process/cvtools/hamming_match.h"

namespace {

using cv::detail::ImageFeatures;
using cv::detail::MatchesInfo;

// Features whose nearest is clearly nearer than the second, seen from either image.
class NearestMatcher : public cv::detail::FeaturesMatcher {
 public:
  explicit NearestMatcher(float confidence) : FeaturesMatcher(true), ratio_(1 - confidence) {}

 private:
  void match(const ImageFeatures& a, const ImageFeatures& b, MatchesInfo& info) override {
    info.matches.clear();
    std::vector<NearestTwo> ways[2];
    match_both_ways(a.descriptors.getMat(cv::ACCESS_READ), b.descriptors.getMat(cv::ACCESS_READ), ways[0], ways[1]);
    const auto clear = [&](const NearestTwo& n) {
      return n.index[1] >= 0 && static_cast<float>(n.distance[0]) < ratio_ * static_cast<float>(n.distance[1]);
    };
    for (size_t i = 0; i < ways[0].size(); ++i)
      if (const NearestTwo& n = ways[0][i]; clear(n))
        info.matches.emplace_back(static_cast<int>(i), n.index[0], static_cast<float>(n.distance[0]));
    for (size_t i = 0; i < ways[1].size(); ++i) {
      const NearestTwo& n = ways[1][i];
      if (!clear(n)) continue;
      const NearestTwo& back = ways[0][static_cast<size_t>(n.index[0])];
      if (clear(back) && static_cast<size_t>(back.index[0]) == i) continue;  // there already
      info.matches.emplace_back(n.index[0], static_cast<int>(i), static_cast<float>(n.distance[0]));
    }
  }
  float ratio_;
};

class PairMatcher : public cv::detail::BestOf2NearestMatcher {
 public:
  explicit PairMatcher(float confidence) : BestOf2NearestMatcher(false, confidence) {
    impl_ = cv::makePtr<NearestMatcher>(confidence);
    is_thread_safe_ = true;
  }

 private:
  // The library takes a pair for twice the same image when nearly all matches agree, and drops it. Clean pictures of a
  // flat specimen agree as well as that where they overlap; only those that also lie on one another are the same.
  void match(const ImageFeatures& a, const ImageFeatures& b, MatchesInfo& info) override {
    constexpr double kMost = 3, kSame = 0.05;
    BestOf2NearestMatcher::match(a, b, info);
    if (info.confidence > 0 || info.H.empty()) return;
    const double confidence = info.num_inliers / (8 + 0.3 * static_cast<double>(info.matches.size()));
    const double moved = std::hypot(info.H.at<double>(0, 2), info.H.at<double>(1, 2));
    if (confidence > kMost && moved > kSame * std::hypot(a.img_size.width, a.img_size.height)) info.confidence = kMost;
  }
};

}  // namespace

ImageFeatures find_features(const cv::Mat& image, int count) {
  constexpr int kParts = 3;
  cv::Mat grey, descriptors;
  cv::cvtColor(image, grey, cv::COLOR_BGR2GRAY);
  const cv::Ptr<cv::ORB> orb = cv::ORB::create(count * (99 + kParts) / 100 / kParts, 1.3f, 5);
  ImageFeatures features;
  features.img_size = image.size();
  for (int i = 0; i < kParts; ++i) {
    const int left = i * grey.cols / kParts, right = (i + 1) * grey.cols / kParts;
    if (left == right) continue;
    std::vector<cv::KeyPoint> points;
    cv::Mat found;
    orb->detectAndCompute(grey.colRange(left, right), cv::noArray(), points, found);
    for (cv::KeyPoint& p : points) {
      p.pt.x += static_cast<float>(left);
      features.keypoints.push_back(p);
    }
    if (!found.empty()) descriptors.push_back(found);
  }
  descriptors.copyTo(features.descriptors);
  return features;
}

std::vector<MatchesInfo> match_pairs(const std::vector<ImageFeatures>& features, float match_confidence) {
  std::vector<MatchesInfo> pairs;
  PairMatcher matcher(match_confidence);
  matcher(features, pairs);
  return pairs;
}
