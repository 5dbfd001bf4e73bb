#include "imaging/livestack/dewarp.h"

#include <lbfgs.h>

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <exception>
#include <memory>
#include <new>

#include "imaging/livestack/grey.h"
#include "imaging/livestack/warp_by_flow.h"

namespace livestack {
namespace {

constexpr double kFlowSigma = 1, kGradientSigma = 4, kWeight = 4;
constexpr int kSmallestSide = 16;

cv::Mat1d blurred(const cv::Mat1d& image, double sigma, int kernel = 0) {
  cv::Mat1d result;
  cv::GaussianBlur(image, result, {kernel, kernel}, sigma, sigma, cv::BORDER_REFLECT_101 | cv::BORDER_ISOLATED);
  return result;
}

struct Gradients {
  cv::Mat1d x, y;
};
Gradients ImageGradients(const cv::Mat1d& image) {
  Gradients g;
  cv::Sobel(image, g.x, CV_64F, 1, 0, 1, 0.5, 0, cv::BORDER_REPLICATE);
  cv::Sobel(image, g.y, CV_64F, 0, 1, 1, 0.5, 0, cv::BORDER_REPLICATE);
  // At the edge, the two samples of a gradient lie one pixel apart, not two.
  for (cv::Mat edge : {g.x.col(0), g.x.col(image.cols - 1), g.y.row(0), g.y.row(image.rows - 1)}) edge *= 2;
  return g;
}

// One level of the pyramid. It is what the minimiser passes to its callback.
struct Level {
  cv::Mat1d frame, reference;
  Gradients of_reference;
  double weight;
  Flow last = {};                   // the displacements at the previous evaluation
  std::exception_ptr failure = {};  // an exception from the callback, kept here until the minimiser has returned

  // Returns the minimiser's vector as displacements: first all row displacements, then all column displacements.
  Flow flow_in(double* x) const {
    return {cv::Mat1d(frame.rows, frame.cols, x), cv::Mat1d(frame.rows, frame.cols, x + frame.total())};
  }
  double energy(const Flow& flow, Flow gradient);
  void minimise(Flow& flow);
};

double Level::energy(const Flow& flow, Flow gradient) {
  const cv::Mat1d by_rows = flow.rows - last.rows, by_columns = flow.columns - last.columns;
  const Flow applied{blurred(last.rows, kFlowSigma) + by_rows, blurred(last.columns, kFlowSigma) + by_columns};
  last = {flow.rows.clone(), flow.columns.clone()};

  const cv::Mat1d warped = WarpByFlow(frame, applied);
  const Gradients w = ImageGradients(warped), &f = of_reference;
  double sum = 0;
  for (int i = 0; i < static_cast<int>(frame.total()); ++i) {
    const double r = warped(i) - reference(i), damping = DBL_EPSILON + weight * weight * r * r;
    sum += r * r * (1 + weight * weight * (by_rows(i) * by_rows(i) + by_columns(i) * by_columns(i)));
    const double p = r / (w.x(i) * w.x(i) + w.y(i) * w.y(i) + damping);
    const double q = r / (f.x(i) * f.x(i) + f.y(i) * f.y(i) + damping);
    gradient.rows(i) = w.y(i) * p + f.y(i) * q;
    gradient.columns(i) = w.x(i) * p + f.x(i) * q;
  }
  for (cv::Mat1d& plane : {std::ref(gradient.rows), std::ref(gradient.columns)})
    blurred(plane, kGradientSigma).copyTo(plane);
  return sum;
}

double FlowEnergy(void* instance, const double* x, double* gradient, int n, double /*step*/) {
  Level& level = *static_cast<Level*>(instance);
  try {
    if (!level.failure) return level.energy(level.flow_in(const_cast<double*>(x)), level.flow_in(gradient));
  } catch (...) {
    level.failure = std::current_exception();
  }
  std::fill_n(gradient, n, 0);  // this looks like a minimum, so the minimiser ends here
  return 0;
}

void Level::minimise(Flow& flow) {
  lbfgs_parameter_t settings;
  lbfgs_parameter_init(&settings);
  settings.m = 10;
  settings.epsilon = 1e-14;
  settings.max_iterations = 100;
  settings.linesearch = LBFGS_LINESEARCH_BACKTRACKING_WOLFE;
  settings.max_linesearch = 40;
  settings.min_step = settings.xtol = DBL_EPSILON;

  const int n = 2 * static_cast<int>(frame.total());
  const std::unique_ptr<double, void (*)(double*)> x(lbfgs_malloc(n), lbfgs_free);
  if (!x) throw std::bad_alloc();
  const Flow found = flow_in(x.get());
  flow.rows.copyTo(found.rows);
  flow.columns.copyTo(found.columns);
  last = flow;
  // Only this error matters, since after any other one x has the best point so far.
  if (lbfgs(n, x.get(), nullptr, FlowEnergy, nullptr, this, &settings) == LBFGSERR_OUTOFMEMORY) throw std::bad_alloc();
  if (failure) std::rethrow_exception(failure);
  flow = {found.rows.clone(), found.columns.clone()};
}

cv::Mat1d at_scale(const cv::Mat& grey, double scale) {
  const double sigma = 0.3 / scale;
  cv::Mat1d image;
  grey.convertTo(image, CV_64F, 1.0 / 255);
  cv::resize(blurred(image, sigma, (static_cast<int>(sigma * 6) - 1) | 1), image, {}, scale, scale, cv::INTER_CUBIC);
  return image;
}

cv::Mat1d stretched(const cv::Mat1d& displacement, cv::Size size, double factor) {
  cv::Mat1d result;
  cv::resize(displacement, result, size, 0, 0, cv::INTER_CUBIC);
  return result * factor;
}

}  // namespace

cv::Mat Dewarp(const cv::Mat& reference, const cv::Mat& frame) {
  const cv::Mat grey_reference = grey_of(reference), grey_frame = grey_of(frame);
  Flow flow{cv::Mat1d::zeros(frame.size()), cv::Mat1d::zeros(frame.size())};
  const auto levels = std::bit_width(static_cast<unsigned>(std::min(frame.rows, frame.cols) / kSmallestSide));
  for (int halvings = static_cast<int>(levels) - 1; halvings >= 0; --halvings) {
    const double scale = std::ldexp(1, -halvings);
    const cv::Mat1d fixed = at_scale(grey_reference, scale);
    flow = {stretched(flow.rows, fixed.size(), 1.0 * fixed.rows / flow.rows.rows),
            stretched(flow.columns, fixed.size(), 1.0 * fixed.cols / flow.columns.cols)};
    Level{at_scale(grey_frame, scale), fixed, ImageGradients(fixed), kWeight * std::sqrt(scale)}.minimise(flow);
  }
  return spline_warp(frame, flow);
}

}  // namespace livestack
