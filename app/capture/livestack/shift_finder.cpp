#include "app/capture/livestack/shift_finder.h"

#include <fftw3.h>

#include <new>
#include <opencv2/core.hpp>

#include "app/process/cvtools/opencv_run.h"
#include "platform/row_function.h"

namespace livestack {
namespace {

fftwf_complex* spectrum_of(cv::Mat& plane) {
  return reinterpret_cast<fftwf_complex*>(plane.data);
}

// b = a times the conjugate of b
ROW_FUNCTION void correlate(const float* __restrict a, float* __restrict b, size_t floats) {
  for (size_t i = 0; i < floats; i += 2) {
    const float real = a[i] * b[i] + a[i + 1] * b[i + 1], imaginary = b[i] * a[i + 1] - a[i] * b[i + 1];
    b[i] = real;
    b[i + 1] = imaginary;
  }
}

}  // namespace

void ShiftFinder::DestroyPlan::operator()(fftwf_plan_s* plan) const {
  fftwf_destroy_plan(plan);
}

void ShiftFinder::make_plans(cv::Size size) {
  [[maybe_unused]] static const bool safe = (fftwf_make_planner_thread_safe(), true);  // focus stacking plans too
  for (cv::Mat* plane : {&reference_, &work_}) plane->create(size.height, (size.width / 2 + 1) * 2, CV_32F);
  float* const samples = work_.ptr<float>();
  forward_.reset(fftwf_plan_dft_r2c_2d(size.height, size.width, samples, spectrum_of(work_), FFTW_ESTIMATE));
  backward_.reset(fftwf_plan_dft_c2r_2d(size.height, size.width, spectrum_of(work_), samples, FFTW_ESTIMATE));
  if (!forward_ || !backward_) throw std::bad_alloc();
}

void ShiftFinder::transform(const cv::Mat& grey, cv::Mat& plane) const {
  grey.convertTo(plane.colRange(0, grey.cols), CV_32F);
  fftwf_execute_dft_r2c(forward_.get(), plane.ptr<float>(), spectrum_of(plane));
  plane.at<float>(0, 0) = 0;  // the mean adds the same to every shift, and would use up the digits
  stop_if_cancelled();
}

void ShiftFinder::set_reference(const cv::Mat& grey) {
  if (!forward_ || !backward_) make_plans(grey.size());
  transform(grey, reference_);
}

cv::Point ShiftFinder::FindShift(const cv::Mat& grey) {
  transform(grey, work_);
  correlate(reference_.ptr<float>(), work_.ptr<float>(), work_.total());
  fftwf_execute(backward_.get());
  cv::Point peak;
  cv::minMaxLoc(work_.colRange(0, grey.cols), nullptr, nullptr, nullptr, &peak);
  const auto nearest = [](int at, int side) { return at > 0 && at >= side / 2 ? at - side : at; };
  return {nearest(peak.x, grey.cols), nearest(peak.y, grey.rows)};
}

}  // namespace livestack
