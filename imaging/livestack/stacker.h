// The work on one frame of a live stack: brings it onto the reference and adds it. One thread at a time, inside
// run_opencv: errors are OpenCV's exceptions, and leave the stack as it was.
#pragma once
#include <opencv2/core/mat.hpp>
#include <optional>
#include <vector>

#include "imaging/livestack/frame_sum.h"
#include "imaging/livestack/settings.h"
#include "imaging/livestack/shift_finder.h"

namespace livestack {

class Stacker {
 public:
  // Frames are CV_8UC3 and of the reference's size. They may be kept, and are never written to.
  Stacker(const Settings&, cv::Mat reference);
  LiveStackStatus stack(cv::Mat frame, bool align, int number);
  const PackedDib& result() const { return result_; }  // null until a frame was stacked

 private:
  // Both put the registered frame in the place of the given one.
  LiveStackStatus StackPlanet(cv::Mat& frame, bool align);
  LiveStackStatus StackDeepSky(cv::Mat& frame, bool align);
  // As long as nothing was stacked: the first frame may have shown a cover or a cloud.
  void begin_with(const cv::Mat& frame);
  void Accumulate(const cv::Mat& frame, int number);

  const Settings settings_;
  cv::Mat reference_;             // Average: the mean so far, in the pixels of result_
  bool reference_known_ = false;  // to finder_
  ShiftFinder finder_;
  std::vector<cv::Point2f> stars_;
  FrameSum sum_;
  PackedDib result_;
  std::optional<float> quality_threshold_;
  bool over_bright_ = false;
};

}  // namespace livestack
