// The shift of a whole picture against a reference, by correlation. Plans, buffers and the reference's spectrum are
// kept from frame to frame. Pictures are CV_8UC1 and all of one size; throws without memory.
#pragma once
#include <memory>
#include <opencv2/core/mat.hpp>

struct fftwf_plan_s;

namespace livestack {

class ShiftFinder {
 public:
  void set_reference(const cv::Mat& grey);
  cv::Point FindShift(const cv::Mat& grey);  // whole pixels that bring it onto the reference

 private:
  struct DestroyPlan {
    void operator()(fftwf_plan_s*) const;
  };
  void make_plans(cv::Size);
  void transform(const cv::Mat& grey, cv::Mat& plane) const;

  cv::Mat reference_, work_;  // planes that are transformed in place
  std::unique_ptr<fftwf_plan_s, DestroyPlan> forward_, backward_;
};

}  // namespace livestack
