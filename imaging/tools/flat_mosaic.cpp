#include "imaging/tools/flat_mosaic.h"

#include <algorithm>
#include <complex>
#include <numbers>

namespace {

using Point = std::complex<double>;  // a product with one of length 1 turns it
using Match = std::pair<Point, Point>;

double median(std::vector<double> values) {
  const auto middle = values.begin() + std::ssize(values) / 2;
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

// How one image lies on another: the two points coincide, and it is turned about them.
struct Motion {
  Point from, to;
  double angle = 0;

  std::vector<double> misses(const std::vector<Match>& matches) const {
    std::vector<double> result;
    for (const auto& [p, q] : matches) result.push_back(std::abs((p - from) * std::polar(1., angle) + to - q));
    return result;
  }
};

Motion least_squares(const std::vector<Match>& matches) {
  Motion motion;
  for (const auto& [p, q] : matches) {
    motion.from += p / static_cast<double>(matches.size());
    motion.to += q / static_cast<double>(matches.size());
  }
  Point turn;
  for (const auto& [p, q] : matches) turn += std::conj(p - motion.from) * (q - motion.to);
  motion.angle = std::arg(turn);
  return motion;
}

Motion fit(const std::vector<Match>& matches) {
  // A homography bends to take in a few wrong matches.
  const std::vector<double> misses = least_squares(matches).misses(matches);
  const double limit = 2.5 * median(misses);
  std::vector<Match> good;
  for (size_t i = 0; i < matches.size(); ++i)
    if (misses[i] <= limit) good.push_back(matches[i]);
  // A stage doesn't turn, and angles that are only noise would add up to a bent row.
  const Motion turned = least_squares(good), straight{turned.from, turned.to};
  return median(straight.misses(good)) <= 1.15 * median(turned.misses(good)) + 0.1 ? straight : turned;
}

struct Edge {
  int a, b;
  Motion motion;  // from a to b
  double weight;
};

// A point for each image, the first at 0, so that their differences, b less a, are most nearly those wanted.
template <class F>
std::vector<Point> spread(int count, const std::vector<Edge>& edges, const F& wanted) {
  cv::Mat_<double> system = cv::Mat_<double>::zeros(count, count), sums = cv::Mat_<double>::zeros(count, 2), solution;
  system(0, 0) = 1;
  for (const Edge& edge : edges) {
    const Point difference = edge.weight * wanted(edge);
    for (const auto& [own, other, sign] : {std::tuple(edge.a, edge.b, -1), std::tuple(edge.b, edge.a, 1)}) {
      system(own, own) += edge.weight;
      system(own, other) -= edge.weight;
      sums(own, 0) += sign * difference.real();
      sums(own, 1) += sign * difference.imag();
    }
  }
  CV_Assert(cv::solve(system, sums, solution, cv::DECOMP_CHOLESKY));
  std::vector<Point> points;
  for (int i = 0; i < count; ++i) points.emplace_back(solution(i, 0), solution(i, 1));
  return points;
}

}  // namespace

std::vector<cv::detail::CameraParams> flat_mosaic_cameras(const std::vector<cv::detail::ImageFeatures>& features,
                                                          const std::vector<cv::detail::MatchesInfo>& pairs,
                                                          double confidence) {
  const int count = static_cast<int>(features.size());
  const auto centred = [&](int image, int feature) {
    const cv::detail::ImageFeatures& f = features[static_cast<size_t>(image)];
    const cv::Point2f p = f.keypoints[static_cast<size_t>(feature)].pt;
    return Point(p.x - f.img_size.width / 2., p.y - f.img_size.height / 2.);
  };
  std::vector<Edge> edges;
  double by_motion = 0, by_homography = 0, weights = 0;
  for (int a = 0; a < count; ++a)
    for (int b = a + 1; b < count; ++b) {
      const cv::detail::MatchesInfo& pair = pairs[static_cast<size_t>(a * count + b)];
      if (pair.confidence < confidence) continue;
      std::vector<Match> matches;
      std::vector<double> misses;
      for (size_t i = 0; i < pair.matches.size(); ++i) {
        if (!pair.inliers_mask[i]) continue;
        const auto& [p, q] =
            matches.emplace_back(centred(a, pair.matches[i].queryIdx), centred(b, pair.matches[i].trainIdx));
        const cv::Vec3d mapped = cv::Matx33d(pair.H) * cv::Vec3d(p.real(), p.imag(), 1);
        misses.push_back(std::abs(Point(mapped[0], mapped[1]) / mapped[2] - q));
      }
      const Edge edge{a, b, fit(matches), static_cast<double>(matches.size())};
      // Beyond an eighth of a turn, the angles round a loop of images need not add up to 0.
      if (std::abs(edge.motion.angle) > std::numbers::pi / 4) return {};
      by_motion += edge.weight * median(edge.motion.misses(matches));
      by_homography += edge.weight * median(misses);
      weights += edge.weight;
      edges.push_back(edge);
    }
  if (by_motion > 1.3 * by_homography + 0.3 * weights) return {};

  const std::vector<Point> angles = spread(count, edges, [](const Edge& edge) { return Point(-edge.motion.angle); });
  const auto turn = [&](int i) { return std::polar(1., angles[static_cast<size_t>(i)].real()); };
  const std::vector<Point> centres = spread(
      count, edges, [&](const Edge& edge) { return turn(edge.a) * edge.motion.from - turn(edge.b) * edge.motion.to; });
  std::vector<cv::detail::CameraParams> cameras(features.size());
  for (size_t i = 0; i < cameras.size(); ++i) {
    const Point t = turn(static_cast<int>(i)), axis = -centres[i] / t;
    cameras[i].focal = 1024;  // any: the plane is laid out at the same scale
    cameras[i].ppx = axis.real() + features[i].img_size.width / 2.;
    cameras[i].ppy = axis.imag() + features[i].img_size.height / 2.;
    cv::Mat(cv::Matx33d(t.real(), -t.imag(), 0, t.imag(), t.real(), 0, 0, 0, 1)).convertTo(cameras[i].R, CV_32F);
  }
  return cameras;
}
