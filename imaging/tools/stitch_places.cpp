#include "imaging/tools/stitch_places.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <ranges>

#include "imaging/tools/opencv_run.h"
#include "imaging/tools/stitch_match.h"

namespace {

// Whether two places are no farther apart than `most`, both across and down.
bool near(cv::Point a, cv::Point b, int most) {
  return std::max(std::abs(a.x - b.x), std::abs(a.y - b.y)) <= most;
}

// Whether the part that two images have in common is too small to tell whether they fit.
bool is_narrow(cv::Size common, cv::Size image) {
  constexpr double kLeast = 0.05;
  return common.area() < kLeast * image.area();
}

// Returns the part of image a that image b covers when b's first pixel lies at this place of a, or nothing if that part
// is narrow.
cv::Rect overlap(cv::Size a, cv::Size b, cv::Point at) {
  const cv::Rect common = cv::Rect({}, a) & cv::Rect(at, b);
  return is_narrow(common.size(), a) ? cv::Rect() : common;
}

// A place where one image may lie on another.
struct Place {
  cv::Point at;   // where the first pixel of the one image lies on the other
  double weight;  // how well the details of both images agree at this place, as weight_of() tells
};

// Returns the weight of a place, from sums over the part that both images have in common. `common` is the sum of the
// products of their pixels, and a and b are the sums of the squares of each image's pixels. The weight grows with the
// size of that part, and is above 0 only if the correlation is above 0.5.
double weight_of(double common, double a, double b) {
  return 4 * common - a - b;
}

// Compares images by correlation, to find where they probably overlap.
class Correlator {
 public:
  explicit Correlator(std::span<const Detail> images) : images_(images), seen_(images.size()) {
    for (const Detail& image : images)
      size_ = {std::max(size_.width, 2 * image.whole.cols), std::max(size_.height, 2 * image.whole.rows)};
    size_ = {cv::getOptimalDFTSize(size_.width), cv::getOptimalDFTSize(size_.height)};
    for_all(images.size(), [&](size_t i) {
      seen_[i].whole = see(images[i].whole);
      if (images[i].repeats()) seen_[i].telling = see(images[i].telling);
    });
  }

  cv::Size size(int image) const { return images_[static_cast<size_t>(image)].whole.size(); }

  // Returns the most likely places of image b on image a, the best first.
  std::vector<Place> places(int a, int b) const {
    constexpr int kMost = 4;
    const Seen &one = seen_[static_cast<size_t>(a)], &other = seen_[static_cast<size_t>(b)];
    const cv::Point first(1 - size(b).width, 1 - size(b).height);
    cv::Mat_<float> weights = weights_everywhere(a, b, one.whole, other.whole);
    // If both images repeat a pattern, they fit at many places. `telling` holds what differs between the repetitions,
    // and this fits only at the right place.
    if (repeat(a, b)) weights = cv::min(weights, weights_everywhere(a, b, one.telling, other.telling));
    const auto leave_out = [&](cv::Point at, int around) {
      const cv::Point corner(around, around);
      weights(cv::Rect(at - first - corner, at - first + corner + cv::Point(1, 1)) & cv::Rect({}, weights.size())) = 0;
    };
    // Dust on the sensor appears at the same pixels of all images, and would suggest that any two images lie exactly on
    // one another. So shifts near zero are left out.
    leave_out({}, kSame);
    std::vector<Place> result;
    while (result.size() < kMost) {
      double weight;
      cv::Point top;
      cv::minMaxLoc(weights, nullptr, &weight, nullptr, &top);
      if (weight <= 0) break;
      result.push_back({first + top, weight});
      leave_out(first + top, kSame);
    }
    return result;
  }

  // Whether each of the two images consists of parts that look alike, such as the chips of a wafer.
  bool repeat(int a, int b) const {
    return images_[static_cast<size_t>(a)].repeats() && images_[static_cast<size_t>(b)].repeats();
  }

  // Returns the share of image a that image b covers if the first pixel of b lies at `at` on image a. Returns 0 if the
  // images don't look alike where they overlap.
  double fitting(int a, int b, cv::Point at) const {
    constexpr double kAlike = 0.8;
    const cv::Rect there = overlap(size(a), size(b), at);
    if (there.empty()) return 0;
    const cv::Mat p = images_[static_cast<size_t>(a)].whole(there),
                  q = images_[static_cast<size_t>(b)].whole(there - at);
    return 2 * p.dot(q) > kAlike * (p.dot(p) + q.dot(q)) ? 1. * there.area() / size(a).area() : 0;
  }

  // Returns how well the images agree if the first pixel of image b lies at `at` on image a (see weight_of), or 0 if
  // they hardly overlap.
  double weight(int a, int b, cv::Point at) const {
    const cv::Rect there = overlap(size(a), size(b), at);
    if (there.empty()) return 0;
    const auto of = [&](const cv::Mat& one, const cv::Mat& other) {
      const cv::Mat p = one(there), q = other(there - at);
      return weight_of(p.dot(q), p.dot(p), q.dot(q));
    };
    const Detail &one = images_[static_cast<size_t>(a)], &other = images_[static_cast<size_t>(b)];
    const double whole = of(one.whole, other.whole);
    return repeat(a, b) ? std::min(whole, of(one.telling, other.telling)) : whole;
  }

  static constexpr int kSame = 6;  // places that are at most this many pixels apart count as one

 private:
  struct Sums {
    cv::Mat spectrum, squares;  // `squares` is the integral image of the squared pixels
  };
  struct Seen {
    Sums whole, telling;
  };

  Sums see(const cv::Mat& image) const {
    Sums sums;
    cv::Mat padded = cv::Mat::zeros(size_, CV_32F);
    image.copyTo(padded(cv::Rect({}, image.size())));
    cv::dft(padded, sums.spectrum, 0, image.rows);
    cv::integral(image.mul(image), sums.squares, CV_64F);
    return sums;
  }

  // Returns weight_of() for every place where image b can lie on image a.
  cv::Mat_<float> weights_everywhere(int a, int b, const Sums& one, const Sums& other) const {
    cv::Mat product, common;
    cv::mulSpectrums(one.spectrum, other.spectrum, product, 0, true);
    cv::dft(product, common, cv::DFT_INVERSE | cv::DFT_SCALE | cv::DFT_REAL_OUTPUT);
    const cv::Point first(1 - size(b).width, 1 - size(b).height);
    cv::Mat_<float> weights = cv::Mat_<float>::zeros(cv::Size(cv::Point(size(a)) - first));
    for (int y = 0; y < weights.rows; ++y) {
      const int down = first.y + y, top = std::max(0, down), bottom = std::min(size(a).height, down + size(b).height);
      const auto sum = [&](const cv::Mat& squares, int from) {
        return [above = squares.ptr<double>(top - from), below = squares.ptr<double>(bottom - from)](
                   int left, int right) { return below[right] - below[left] - above[right] + above[left]; };
      };
      const auto p = sum(one.squares, 0), q = sum(other.squares, down);
      const auto* const products = common.ptr<float>(down < 0 ? down + size_.height : down);
      for (int x = 0; x < weights.cols; ++x) {
        const int across = first.x + x, left = std::max(0, across);
        const int right = std::min(size(a).width, across + size(b).width);
        if (is_narrow({right - left, bottom - top}, size(a))) continue;
        weights(y, x) = static_cast<float>(weight_of(products[across < 0 ? across + size_.width : across],
                                                     p(left, right), q(left - across, right - across)));
      }
    }
    return weights;
  }

  std::span<const Detail> images_;
  std::vector<Seen> seen_;
  cv::Size size_;  // size of the spectra
};

struct Pair {
  int a, b;                   // numbers of the two images; a is less than b
  std::vector<Place> places;  // likely places of b on a
};

// Groups of images whose places relative to one another are known. At first each image is a group of its own. Then the
// pair with the clearest place joins its two groups, again and again, until no pair has a clear place.
class Groups {
 public:
  Groups(const Correlator& correlator, int count, std::vector<Pair> all_pairs)
      : correlator_(correlator), places_(static_cast<size_t>(count)), members_(places_.size()) {
    for (int i = 0; i < count; ++i) {
      group_.push_back(i);
      members_[static_cast<size_t>(i)] = {i};
    }
    known_.resize(places_.size() * places_.size());
    for (const Pair& pair : all_pairs) known_[index(pair.a, pair.b)] = pair.places;
    pairs_ = likely(std::move(all_pairs));
    while (join_clearest()) stop_if_cancelled();
  }

  bool together(int a, int b) const { return group(a) == group(b); }
  // Returns the offset from the first pixel of image a to the first pixel of image b.
  cv::Point between(int a, int b) const { return place(b) - place(a); }

 private:
  size_t index(int a, int b) const { return static_cast<size_t>(a) * places_.size() + static_cast<size_t>(b); }
  int group(int i) const { return group_[static_cast<size_t>(i)]; }
  cv::Point place(int i) const { return places_[static_cast<size_t>(i)]; }
  std::vector<int>& members(int i) { return members_[static_cast<size_t>(group(i))]; }

  // Returns the pairs that seem to fit best. A pair is left out if both of its images already have kNeighbours better
  // pairs.
  std::vector<Pair> likely(std::vector<Pair> pairs) const {
    constexpr int kNeighbours = 12;
    std::erase_if(pairs, [](const Pair& p) { return p.places.empty(); });
    std::ranges::stable_sort(pairs, std::greater(), [](const Pair& p) { return p.places[0].weight; });
    std::vector<int> partners(places_.size());
    std::erase_if(pairs, [&](const Pair& p) {
      int &a = partners[static_cast<size_t>(p.a)], &b = partners[static_cast<size_t>(p.b)];
      if (a >= kNeighbours && b >= kNeighbours) return true;
      ++a, ++b;
      return false;
    });
    return pairs;
  }

  // Returns how well image b fits at this place of image a, whatever the other images of their groups show.
  double weight(int a, int b, cv::Point at) const {
    if (a > b) return weight(b, a, -at);
    for (const Place& p : known_[index(a, b)])
      if (near(p.at, at, Correlator::kSame)) return p.weight;
    return correlator_.weight(a, b, at);
  }

  // Whether `at`, a place of image b on image a, repeats a step of the scan. It does if two images whose numbers also
  // differ by b - a have been joined already, with nearly the same shift between them.
  bool is_step(int a, int b, cv::Point at) const {
    constexpr int kAlike = 3;
    const auto [first, last] = steps_.equal_range(b - a);
    return std::any_of(first, last, [&](const auto& step) { return near(step.second, at, kAlike); });
  }

  // Joins two groups by the pair of images whose best place stands out most clearly from its other places. Returns
  // false if no pair has a clear place.
  bool join_clearest() {
    constexpr double kClearly = 1.5, kStep = 2;
    const Pair* clearest = nullptr;
    cv::Point at;
    double most = 0;
    for (const Pair& pair : pairs_) {
      if (together(pair.a, pair.b)) continue;
      double best = 0, second = 0;
      cv::Point where;
      for (const Place& p : pair.places) {
        const double weight = is_step(pair.a, pair.b, p.at) ? kStep * p.weight : p.weight;
        second = std::max(second, std::min(best, weight));
        if (weight > best) {
          best = weight;
          where = p.at;
        }
      }
      if (best <= kClearly * second || best - second <= most) continue;
      most = best - second;
      clearest = &pair;
      at = where;
    }
    if (clearest) join(clearest->a, clearest->b, at);
    return clearest;
  }

  // Joins the group that contains image b to the group that contains image a, so that b's first pixel lies at the place
  // `at` of a.
  void join(int a, int b, cv::Point at) {
    std::vector<int>&to = members(a), &from = members(b);
    const cv::Point shift = place(a) + at - place(b);
    for (const int i : from) places_[static_cast<size_t>(i)] += shift;
    // So far, the weight of a possible place for a third group tells only how well that group fits one of the two
    // joined groups. This loop adds how well it fits the other one at the same place.
    for (Pair& pair : pairs_) {
      const bool has_a = together(pair.a, a) || together(pair.a, b), has_b = together(pair.b, a) || together(pair.b, b);
      if (has_a == has_b) continue;
      const int own = has_a ? pair.a : pair.b, third = has_a ? pair.b : pair.a;
      for (Place& p : pair.places) {
        const cv::Point moved = place(own) + (has_a ? p.at : -p.at) - place(third);
        for (const int i : together(own, a) ? from : to)
          for (const int k : members(third)) p.weight += weight(i, k, place(k) + moved - place(i));
      }
    }
    for (const int i : from)
      for (const int k : to) {
        const auto [first, last] = std::minmax({i, k});
        const cv::Point step = between(first, last);
        if (!overlap(correlator_.size(first), correlator_.size(last), step).empty() && !is_step(first, last, step))
          steps_.emplace(last - first, step);
      }
    const int gone = group(b), stays = group(a);
    to.insert(to.end(), from.begin(), from.end());
    from.clear();
    std::ranges::replace(group_, gone, stays);
  }

  const Correlator& correlator_;
  std::vector<cv::Point> places_;
  std::vector<std::vector<int>> members_;  // images of each group
  std::vector<int> group_;                 // group of each image
  // For each pair of images, the likely places of the later one on the earlier one.
  std::vector<std::vector<Place>> known_;
  // Pairs of images that are likely to overlap. Here Place::weight tells how well the whole groups of the two images
  // fit together at a place, and not only the two images.
  std::vector<Pair> pairs_;
  // Shifts between joined images that overlap. The key tells how many images apart they are in the series.
  std::multimap<int, cv::Point> steps_;
};

// Whether the specimen consists of equal parts that are about as large as an image. A single image then shows no
// repetition, but many pairs of images seem to fit at two places: one with a narrow overlap and one with a wide
// overlap. Only one of the two places is right. They are about an image apart; places that are nearer to each other
// come from finer patterns, such as the marks of a ruler.
bool has_large_parts(const Correlator& correlator, const std::vector<Pair>& pairs) {
  // The share of an image that an overlap must cover in order to count at all, and in order to count as wide.
  constexpr double kNarrowest = 0.15, kWide = 0.4;
  constexpr double kApart = 0.6;  // least distance of the two places, as a share of an image's width or height
  constexpr int kMany = 4;        // one in this number of pairs must fit at two places
  const auto fits_twice = [&](const Pair& pair) {
    if (correlator.repeat(pair.a, pair.b)) return false;
    std::vector<cv::Point> narrow, wide;
    for (const Place& place : pair.places)
      if (const double share = correlator.fitting(pair.a, pair.b, place.at); share > kNarrowest)
        (share > kWide ? wide : narrow).push_back(place.at);
    const cv::Size size = correlator.size(pair.a);
    return std::ranges::any_of(narrow, [&](cv::Point one) {
      return std::ranges::any_of(wide, [&](cv::Point other) {
        return std::abs(one.x - other.x) > kApart * size.width || std::abs(one.y - other.y) > kApart * size.height;
      });
    });
  };
  return kMany * std::ranges::count_if(pairs, fits_twice) > std::ssize(pairs);
}

using Points = std::vector<std::pair<cv::Point2f, cv::Point2f>>;

// A square part of one image that is easy to recognise, and the part of another image that is most like it.
struct Patch {
  cv::Point2f here, there;  // the centres of the two parts, each in its own image
  bool found;               // whether the two parts show the same
  double difference;        // how much the two parts differ, as the square root of a sum of squares
};

// Looks in image b for the patches of image a that are easiest to recognise. `at` is roughly where b's first pixel lies
// on a.
std::vector<Patch> find_patches(const cv::Mat& a, const cv::Mat& b, cv::Point at) {
  constexpr int kRadius = 16, kReach = 14, kMost = 30, kApart = 14, kAround = kRadius + kReach;
  constexpr double kTelling = 0.2, kAlike = 0.8;
  const auto inner = [](const cv::Mat& m, int by) {
    return cv::Rect(by, by, std::max(0, m.cols - 2 * by), std::max(0, m.rows - 2 * by));
  };
  const auto square = [](cv::Point centre, int radius) {
    return cv::Rect(centre - cv::Point(radius, radius), cv::Size(2 * radius + 1, 2 * radius + 1));
  };
  std::vector<Patch> patches;
  const cv::Rect there = inner(a, kRadius + 1) & (inner(b, kAround) + at);
  if (there.empty()) return patches;
  cv::Mat corners;
  cv::cornerMinEigenVal(a(there), corners, 2 * kRadius + 1, 3);
  double strongest = 0;
  for (int i = 0; i < kMost; ++i) {
    double strength, alike;
    cv::Point found, top;
    cv::minMaxLoc(corners, nullptr, &strength, nullptr, &found);
    strongest = std::max(strongest, strength);
    if (strength <= kTelling * strongest) break;
    corners(square(found, kApart) & cv::Rect({}, corners.size())) = 0;
    const cv::Point p = found + there.tl(), q = p - at;
    const cv::Mat patch = a(square(p, kRadius)), around = b(square(q, kAround));
    cv::Mat likeness;
    cv::matchTemplate(around, patch, likeness, cv::TM_CCORR_NORMED);
    cv::minMaxLoc(likeness, nullptr, &alike, nullptr, &top);
    patches.push_back({p, cv::Point2f(q - cv::Point(kReach, kReach)) + peak(likeness, top),
                       alike >= kAlike && square({kReach, kReach}, kReach - 1).contains(top),
                       cv::norm(patch, around(cv::Rect(top, patch.size())))});
  }
  return patches;
}

// The overlap of two images, as seen at full detail.
struct Overlap {
  int a, b;
  cv::Point shift;     // place of b on a, in pixels of the pictures that Correlator has compared
  Points points = {};  // points that seem to be the same in both images
  int missed = 0;      // number of things that only one of the two images shows
  int agreeing = 0;    // number of points that agree on one shift, rotation and scale
  double extent = 0;   // the diagonal of the area in which the agreeing points lie
};

// Compares two images at full detail where they overlap. `scale` is the factor by which they were shrunk for
// Correlator.
void look_closer(const cv::Mat& a, const cv::Mat& b, double scale, Overlap& overlap) {
  constexpr double kDistance = 2, kClearly = 2;
  const cv::Point2d exactly = cv::Point2d(overlap.shift) / scale;
  const cv::Point at(cvRound(exactly.x), cvRound(exactly.y));
  std::vector<Patch> patches = find_patches(a, b, at);
  for (const Patch& p : find_patches(b, a, -at)) patches.push_back({p.there, p.here, p.found, p.difference});
  double noise = INFINITY;  // the least difference between parts that show the same
  for (const Patch& p : patches) {
    if (!p.found) continue;
    overlap.points.emplace_back(p.here, p.there);
    noise = std::min(noise, p.difference);
  }
  // A patch that shows nothing but noise can't be found either. It doesn't count as missed: it differs from the other
  // image by little more than `noise`.
  overlap.missed = static_cast<int>(
      std::ranges::count_if(patches, [&](const Patch& p) { return !p.found && p.difference > kClearly * noise; }));
  std::vector<cv::Point2f> from, to, agreeing;
  for (const auto& [p, q] : overlap.points) {
    from.push_back(p);
    to.push_back(q);
  }
  std::vector<uchar> agrees;
  if (from.size() < 4 || cv::estimateAffinePartial2D(from, to, agrees, cv::RANSAC, kDistance).empty()) return;
  for (size_t i = 0; i < from.size(); ++i)
    if (agrees[i]) agreeing.push_back(from[i]);
  overlap.agreeing = static_cast<int>(agreeing.size());
  const cv::Rect around = cv::boundingRect(agreeing);
  overlap.extent = std::hypot(around.width, around.height);
}

// Returns whether the two images certainly show the same part of the specimen where they overlap. Agreeing points on a
// single small object don't prove that, since another object may look like it. So either the points must cover a larger
// area, or another pair of images, equally far apart in the series, must overlap with the same shift, as in a scan with
// equal steps.
bool is_certain(const Overlap& o, const std::vector<Overlap>& all) {
  constexpr int kFewest = 6, kSameStep = 3;
  constexpr double kObject = 55;
  return o.agreeing >= kFewest && 2 * o.agreeing > std::ssize(o.points) &&
         (o.extent > kObject || std::ranges::any_of(all, [&](const Overlap& other) {
            return &other != &o && other.b - other.a == o.b - o.a && near(other.shift, o.shift, kSameStep) &&
                   other.agreeing >= kFewest;
          }));
}

}  // namespace

std::optional<std::vector<PlacedPair>> find_places(std::span<const Detail> details, double scale,
                                                   const std::function<void(double)>& progress) {
  constexpr double kSide = 139;  // the pictures for Correlator have at most as many pixels as a square with this side
  const int count = static_cast<int>(details.size());
  const size_t largest =
      std::ranges::max(std::views::transform(details, [](const Detail& d) { return d.whole.total(); }));
  const double smaller = std::min(1., kSide / std::sqrt(static_cast<double>(largest)));
  std::vector<Detail> small(details.size());
  for_all(small.size(), [&](size_t i) {
    small[i].whole = resized(details[i].whole, smaller, cv::INTER_AREA);
    if (details[i].repeats()) small[i].telling = resized(details[i].telling, smaller, cv::INTER_AREA);
  });
  const Correlator correlator(small);
  std::vector<Pair> pairs;
  for (int a = 0; a < count; ++a)
    for (int b = a + 1; b < count; ++b) pairs.push_back({a, b, {}});
  for_all(
      pairs.size(), [&](size_t i) { pairs[i].places = correlator.places(pairs[i].a, pairs[i].b); },
      [&](double share) { progress(0.8 * share); });
  if (has_large_parts(correlator, pairs)) return {};
  const Groups groups(correlator, count, std::move(pairs));
  std::vector<Overlap> overlaps;
  for (int a = 0; a < count; ++a)
    for (int b = a + 1; b < count; ++b)
      if (groups.together(a, b) && !overlap(correlator.size(a), correlator.size(b), groups.between(a, b)).empty())
        overlaps.push_back({a, b, groups.between(a, b)});
  for_all(
      overlaps.size(),
      [&](size_t i) {
        Overlap& o = overlaps[i];
        const Detail &a = details[static_cast<size_t>(o.a)], &b = details[static_cast<size_t>(o.b)];
        const auto compared = correlator.repeat(o.a, o.b) ? &Detail::telling : &Detail::whole;
        look_closer(a.*compared, b.*compared, smaller, o);
      },
      [&](double share) { progress(0.8 + 0.2 * share); });
  std::vector<PlacedPair> result;
  for (const Overlap& o : overlaps) {
    // If the specimen repeats a pattern, as the lines of a counting chamber do, many points can agree even in a wrong
    // overlap. Such an overlap is recognised by o.missed, the number of things that only one of the two images shows.
    constexpr int kMissed = 12;
    if (!is_certain(o, overlaps) || kMissed * o.missed >= o.agreeing) continue;
    result.push_back({o.a, o.b, o.points});
    for (auto& [p, q] : result.back().points) {
      p /= scale;
      q /= scale;
    }
  }
  return result;
}
