// Finds the shift, scale and rotation between two images, exact to a fraction of a pixel.
#pragma once
#include <algorithm>
#include <complex>
#include <opencv2/core.hpp>
#include <optional>

// Shift, scale and rotation of an image against a reference. Places in both are complex numbers that count from a
// common centre: what the reference shows at z lies at turn * z + shift in the image.
struct EdfMove {
  std::complex<double> turn = 1, shift = 0;

  std::complex<double> operator()(std::complex<double> z) const { return turn * z + shift; }
  // Returns the move that does first this move and then `next`.
  EdfMove then(const EdfMove& next) const { return {next.turn * turn, next(shift)}; }
  EdfMove back() const { return {1. / turn, -shift / turn}; }
};

// edf_details and edf_even_details overwrite the plane that they are given, since new memory for each step would take
// as long as the work itself.
//
// Returns a band of frequencies of a plane, without uneven light and noise. finest is the sigma in pixels of the blur
// that removes the noise.
cv::Mat1f edf_details(cv::Mat1f plane, double finest);
// Returns the details with about the same contrast everywhere. So a place that is out of focus counts no less than
// others, and an outline that changes with the focus counts no more.
cv::Mat1f edf_even_details(cv::Mat1f plane);

// How well an image fits its reference after `move`, and the least-squares equations from which a better move follows.
struct EdfFit {
  EdfMove move;
  double alike = 0;  // how well the details of both images agree after `move`; 1 is a perfect match
  cv::Matx<double, 5, 5> slopes = {};
  cv::Matx<double, 5, 1> rest = {};
};

// Compares the details of an image with those of a reference where both overlap.
class EdfRefiner {
 public:
  // If `turns` is true, the image may be rotated against the reference.
  EdfRefiner(const cv::Mat1f& image, const cv::Mat1f& reference, std::complex<double> centre, bool turns)
      : image_(image), reference_(reference), centre_(centre), turns_(turns) {}

  EdfFit at(const EdfMove& move) const;
  // Returns the best fit near `start`, which must be exact to a few pixels. Returns nothing if there is none.
  std::optional<EdfFit> near(const EdfFit& start) const;
  // `fit` is the best fit, which may change the scale. Returns an estimate of `alike` for the best fit that keeps the
  // scale. The estimate is too low if `fit` changes the scale much.
  double alike_unscaled(const EdfFit& fit) const;

 private:
  double reach() const { return std::max({centre_.real(), centre_.imag(), 1.}); }

  const cv::Mat1f &image_, &reference_;
  const std::complex<double> centre_;
  const bool turns_;
};
