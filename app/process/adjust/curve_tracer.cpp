#include "app/process/adjust/curve_tracer.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <vector>

namespace {

using Pixel = std::array<int, 2>;  // x, and y from the top
constexpr double kTiny = 1e-11;

int nearest(double value) {
  return static_cast<int>(std::floor(value + 0.5));
}

struct Cubic {
  double a3, a2, a1, a0;
  double at(double t) const { return ((a3 * t + a2) * t + a1) * t + a0; }
  double slope(double t) const { return (3 * a3 * t + 2 * a2) * t + a1; }
  Cubic plus(const Cubic& o, int sign) const {
    return {a3 + sign * o.a3, a2 + sign * o.a2, a1 + sign * o.a1, a0 + sign * o.a0};
  }

  // Where the slope is 0, strictly between from and to, in order.
  std::vector<double> turns(double from, double to) const {
    const double a = 3 * a3, b = 2 * a2, discriminant = b * b - 4 * a * a1;
    std::vector<double> found;
    if (std::abs(a) < kTiny) {
      if (std::abs(b) >= kTiny) found = {-a1 / b};
    } else if (discriminant > -kTiny) {
      const double root = std::sqrt(std::max(0.0, discriminant));
      found = {(-b - root) / (2 * a), (-b + root) / (2 * a)};
    }
    std::erase_if(found, [=](double t) { return t <= from || t >= to; });
    std::ranges::sort(found);
    return found;
  }

  // The first t behind `from`, up to `to`, at which it has this value.
  std::optional<double> reaches(double value, double from, double to) const {
    if (to <= from) return {};
    std::vector<double> ends = turns(from, to);
    ends.push_back(to);
    for (double end : ends) {
      const double before = at(from) - value;
      if (before != 0 && before * (at(end) - value) <= 0) {
        for (int i = 0; i < 50; ++i) {
          const double middle = (from + end) / 2;
          (before * (at(middle) - value) > 0 ? from : end) = middle;
        }
        return end;
      }
      from = end;
    }
    return {};
  }
};

// The segments of the uniform B-spline through three or more values, which leaves each end towards its neighbour.
std::vector<Cubic> spline_through(const std::vector<double>& d) {
  const size_t n = d.size();
  // Row i, after elimination: c[i + 1] + upper[i] c[i + 2] = right[i].
  std::vector<double> upper(n), right(n), c(n + 2);
  upper[0] = -1, right[0] = d[0] - d[1];
  for (size_t i = 1; i + 1 < n; ++i) {
    upper[i] = 1 / (4 - upper[i - 1]);
    right[i] = (6 * d[i] - right[i - 1]) * upper[i];
  }
  c[n] = (d[n - 1] - d[n - 2] + right[n - 2]) / (1 + upper[n - 2]);
  for (size_t i = n - 1; i-- > 0;) c[i + 1] = right[i] - upper[i] * c[i + 2];
  c[0] = 6 * d[0] - 4 * c[1] - c[2];
  c[n + 1] = 6 * d[n - 1] - 4 * c[n] - c[n - 1];

  std::vector<Cubic> segments;
  for (size_t i = 0; i + 1 < n; ++i) {
    segments.push_back({(-c[i] + 3 * c[i + 1] - 3 * c[i + 2] + c[i + 3]) / 6, (c[i] - 2 * c[i + 1] + c[i + 2]) / 2,
                        (c[i + 2] - c[i]) / 2, (c[i] + 4 * c[i + 1] + c[i + 2]) / 6});
  }
  return segments;
}

// Walks along a curve pixel by pixel, always by the coordinate that changes faster.
class CurveTracer {
 public:
  static std::vector<Pixel> Trace(std::span<const Point32> points) {
    std::vector<double> x, y;
    for (const Point32& p : points) x.push_back(p.x), y.push_back(255 - p.y);
    CurveTracer tracer({points[0].x, 255 - points[0].y});
    if (points.size() == 2) {
      tracer.line_to({points[1].x, 255 - points[1].y});
    } else {
      const std::vector<Cubic> xs = spline_through(x), ys = spline_through(y);
      for (size_t i = 0; i < xs.size(); ++i) tracer.follow({xs[i], ys[i]});
    }
    return std::move(tracer.pixels_);
  }

 private:
  explicit CurveTracer(Pixel start) : pixels_{start} {}

  void line_to(Pixel end) {
    const Pixel start = pixels_.back();
    const double dx = end[0] - start[0], dy = end[1] - start[1], steps = std::max(std::abs(dx), std::abs(dy));
    for (int i = 1; i <= steps; ++i)
      pixels_.push_back({nearest(start[0] + dx * i / steps), nearest(start[1] + dy * i / steps)});
  }

  // One more pixel where the next one leaps along this axis.
  void bridge(Pixel next, size_t axis) {
    Pixel between = pixels_.back();
    if (std::abs(next[axis] - between[axis]) <= 1) return;
    between[axis] = next[axis] + (between[axis] > next[axis] ? 1 : -1);
    pixels_.push_back(between);
  }

  void follow(const std::array<Cubic, 2>& segment) {
    const auto& [x, y] = segment;
    std::vector<double> ends = y.plus(x, 1).turns(0, 1);
    for (const double t : y.plus(x, -1).turns(0, 1)) ends.push_back(t);
    std::ranges::sort(ends);
    ends.push_back(1);
    double start = 0, used = 0;
    for (const double end : ends) {
      const double middle = (start + end) / 2;
      const size_t major = std::abs(y.slope(middle)) >= std::abs(x.slope(middle)) ? 1 : 0, minor = 1 - major;
      const int step = segment[major].slope(middle) > 0 ? 1 : -1;
      while (const auto t = segment[major].reaches(pixels_.back()[major] + step, used, end)) {
        Pixel next;
        next[major] = pixels_.back()[major] + step;
        next[minor] = nearest(segment[minor].at(used = *t));
        bridge(next, minor);
        pixels_.push_back(next);
      }
      start = end;
    }
    const Pixel last{nearest(x.at(1)), nearest(y.at(1))};
    if (last == pixels_.back()) return;
    bridge(last, 0);
    bridge(last, 1);
    pixels_.push_back(last);
  }

  std::vector<Pixel> pixels_;
};

}  // namespace

CurveTable BuildTable(std::span<const Point32> points) {
  std::vector<Pixel> trace = CurveTracer::Trace(points);
  std::array<int, 256> sum{}, count{};
  for (Pixel& p : trace) {
    for (int& v : p) v = std::clamp(v, 0, 255);
    sum[static_cast<size_t>(p[0])] += p[1];
    ++count[static_cast<size_t>(p[0])];
  }
  CurveTable table;
  int y = trace.front()[1];  // stays where no pixel is
  for (int x = 0; x < 256; ++x) {
    const auto i = static_cast<size_t>(x);
    if (x > trace.back()[0]) {
      y = trace.back()[1];
    } else if (x >= trace.front()[0] && count[i] > 0) {
      y = sum[i] / count[i];
    }
    table[i] = 255 - y;
  }
  return table;
}
