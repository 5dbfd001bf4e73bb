#include "imaging/edf/refine.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <vector>

#include "imaging/edf/geometry.h"
#include "imaging/tools/wide_blur.h"
#include "platform/parallel.h"
#include "platform/row_function.h"

namespace {

// Writes for each i from `first` to `last` - 1 the value that `from` has at x0 + a * i, y0 + b * i. All these places
// must lie inside `from`.
ROW_FUNCTION void move_row(const float* from, int width, float x0, float y0, float a, float b, int first, int last,
                           float* __restrict to) {
  const float *right = from + 1, *above = from + width, *corner = above + 1;
  for (int i = first; i < last; ++i) {
    const float x = x0 + a * static_cast<float>(i), y = y0 + b * static_cast<float>(i);
    const int left = static_cast<int>(x), below = static_cast<int>(y), at = below * width + left;
    const float fx = x - static_cast<float>(left), fy = y - static_cast<float>(below);
    const float low = from[at] + (right[at] - from[at]) * fx, high = above[at] + (corner[at] - above[at]) * fx;
    to[i] = low + (high - low) * fy;
  }
}

// The method of least squares uses kTerms values of each pixel: how the picture changes with a shift across, a shift
// up, scale, angle and contrast, and the difference that is left between both images.
constexpr int kTerms = 6, kLanes = 16;
using Products = std::array<double, kTerms * kTerms>;

// For each pair of terms, sums up their product over the pixels of a row. Each of kLanes partial sums takes every
// kLanes-th pixel, so that the order of additions is the same on every processor. image has the row and both of its
// neighbours.
ROW_FUNCTION void add_products(const float* const (&image)[3], const float* reference, int stride, int first, int last,
                               float centre, float v, float unit, float turns, Products& sums) {
  float lanes[kTerms * kTerms][kLanes] = {};
  for (int x = first; x + kLanes <= last; x += kLanes) {
    float terms[kTerms][kLanes];
    for (int i = 0; i < kLanes; ++i) {
      const float *p = image[1] + x + i, *q = reference + x + i;
      // These slopes are means over both images, since either may be the sharper one.
      const float across = (p[1] - p[-1] + q[1] - q[-1]) / 4;
      const float up = (image[2][x + i] - image[0][x + i] + q[stride] - q[-stride]) / 4;
      const float u = (static_cast<float>(x + i) - centre) * unit;
      terms[0][i] = across;
      terms[1][i] = up;
      terms[2][i] = across * u + up * v;
      terms[3][i] = (up * u - across * v) * turns;
      terms[4][i] = *q;
      terms[5][i] = *q - *p;
    }
    for (int j = 0; j < kTerms; ++j)
      for (int k = 0; k <= j; ++k)
        for (int i = 0; i < kLanes; ++i) lanes[kTerms * j + k][i] += terms[j][i] * terms[k][i];
  }
  for (size_t j = 0; j < sums.size(); ++j) sums[j] = std::accumulate(lanes[j], lanes[j] + kLanes, 0.);
}

ROW_FUNCTION void even_row(const float* energy, float least, int count, float* __restrict details) {
  for (int i = 0; i < count; ++i) details[i] /= std::sqrt(energy[i] + least);
}

// Narrows a range of whole numbers i to those for which start + step * i lies between two limits.
void narrow(double start, double step, double low, double high, std::pair<int, int>& range) {
  if (step == 0) step = 1e-99;
  const auto [a, b] = std::minmax({(low - start) / step, (high - start) / step});
  const double from = range.first, to = range.second;
  range = {static_cast<int>(std::clamp(std::ceil(a), from, to)),
           static_cast<int>(std::clamp(std::floor(b) + 1, from, to))};
}

}  // namespace

cv::Mat1f edf_details(cv::Mat1f plane, double finest) {
  cv::Mat1f details = plane.clone();
  wide_blur(details, 0, finest);
  wide_blur(plane, 0, std::max(plane.cols, plane.rows) / 32.);
  details -= plane;
  return details;
}

cv::Mat1f edf_even_details(cv::Mat1f plane) {
  // The sigmas of two blurs, in pixels: kFinest for the blur that removes noise, and kAround for the one that averages
  // the energy around each pixel.
  constexpr double kFinest = 0.7, kAround = 4;
  constexpr double kLeast = 0.01;  // is added to the energy; otherwise a smooth picture would show its rounding errors
  cv::Mat1f details = edf_details(plane, kFinest), &energy = plane;
  cv::multiply(details, details, energy);
  wide_blur(energy, 0, kAround);
  const auto least = static_cast<float>(cv::mean(energy)[0] / 2 + kLeast);
  platform::for_rows(energy.rows, edf_band(energy.cols), [&](int first, int last) {
    for (int y = first; y < last; ++y) even_row(energy[y], least, energy.cols, details[y]);
  });
  return details;
}

EdfFit EdfRefiner::at(const EdfMove& move) const {
  EdfFit fit{move};
  const int width = image_.cols, height = image_.rows;
  if (width < 3 || height < 3) return fit;
  const auto from = [&](int y) { return move(std::complex<double>(0, y) - centre_) + centre_; };
  // Returns the part of row y, from column `first` on, for which `move` leads to places inside the image, at least
  // `rim` pixels away from its edge.
  const auto within = [&](int y, int first, double rim) {
    std::pair row(first, width - first);
    narrow(from(y).real(), move.turn.real(), rim, width - 1 - rim, row);
    narrow(from(y).imag(), move.turn.imag(), rim, height - 1 - rim, row);
    return row;
  };
  // Pixels near the edge aren't compared, since beyond it the image is continued by its own reflection, which changes
  // their details.
  const double rim = std::min(2 + std::max(width, height) / 32., std::min(width, height) / 4.);
  const auto unit = static_cast<float>(1 / reach());
  std::vector<Products> rows(static_cast<size_t>(height - 2));
  platform::for_rows(height - 2, edf_band(width), [&](int low, int high) {
    std::vector<float> moved[3];
    for (auto& row : moved) row.resize(static_cast<size_t>(width));
    const auto move_to = [&](int y) {
      const auto [first, last] = within(y, 0, 1);
      move_row(image_[0], width, static_cast<float>(from(y).real()), static_cast<float>(from(y).imag()),
               static_cast<float>(move.turn.real()), static_cast<float>(move.turn.imag()), first, last,
               moved[y % 3].data());
    };
    move_to(low);
    move_to(low + 1);
    for (int y = low + 1; y <= high; ++y) {
      move_to(y + 1);
      const auto [first, last] = within(y, 1, rim);
      add_products({moved[(y - 1) % 3].data(), moved[y % 3].data(), moved[(y + 1) % 3].data()}, reference_[y], width,
                   first, last, static_cast<float>(centre_.real()), static_cast<float>(y - centre_.imag()) * unit, unit,
                   turns_, rows[static_cast<size_t>(y - 1)]);
    }
  });
  Products sums{};
  for (const Products& row : rows)
    for (size_t i = 0; i < row.size(); ++i) sums[i] += row[i];
  const auto sum = [&](int j, int k) { return sums[static_cast<size_t>(kTerms * std::max(j, k) + std::min(j, k))]; };
  for (int j = 0; j < kTerms - 1; ++j) {
    for (int k = 0; k < kTerms - 1; ++k) fit.slopes(j, k) = sum(j, k);
    fit.slopes(j, j) += 1e-6 * (sum(0, 0) + sum(1, 1)) + 1e-9;
    fit.rest(j) = sum(5, j);
  }
  const double energy = sum(4, 4), common = energy - sum(5, 4), other = energy - 2 * sum(5, 4) + sum(5, 5);
  double common_area = 0;
  for (int y = 1; y < height - 1; ++y) {
    const auto [first, last] = within(y, 1, rim);
    common_area += last - first;
  }
  // `share` is the part of the picture in which both images can be compared. It must still be 1 after a small move,
  // which would otherwise seem worse than none. So `inner` leaves out 2 pixels more at each edge than the comparison
  // does.
  const auto inner = [&](int side) { return std::max(side - 2 * (rim + 2), 1.); };
  const double share = std::min(common_area / (inner(width) * inner(height)), 1.);
  const double nothing = 0.01 * width * height;
  fit.alike = share * common * std::abs(common) / (energy * other + nothing * nothing);
  return fit;
}

std::optional<EdfFit> EdfRefiner::near(const EdfFit& start) const {
  constexpr int kMost = 20;
  // In pixels: the farthest move from the start, and the step at which the search ends.
  constexpr double kFar = 4, kStill = 0.01;
  EdfFit found = start;
  for (int i = 0; i < kMost; ++i) {
    const cv::Matx<double, 5, 1> step = found.slopes.solve(found.rest, cv::DECOMP_CHOLESKY);
    const std::complex<double> shift(step(0), step(1)), turn(step(2) / reach(), step(3) / reach());
    const EdfMove move = EdfMove{1. + turn, shift}.then(found.move);
    const double moved = std::abs(move.shift - start.move.shift) + std::abs(move.turn - start.move.turn) * reach();
    if (!(moved < kFar)) return std::nullopt;
    found = at(move);
    if (std::abs(shift) + std::abs(turn) * reach() < kStill) break;
  }
  // An image that is moved by a fraction of a pixel becomes a little softer. So `alike` may fall a little even if the
  // found place is right.
  constexpr double kSofter = 0.9;
  if (found.alike < kSofter * start.alike) return std::nullopt;
  return found;
}

double EdfRefiner::alike_unscaled(const EdfFit& fit) const {
  const double growth = (std::abs(fit.move.turn) - 1) * reach();
  return fit.alike - growth * growth / (fit.slopes.inv()(2, 2) * fit.slopes(4, 4));
}
