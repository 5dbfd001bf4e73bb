// The homography that brings a star field onto a reference. Pictures are CV_8UC1, of one size, and may be changed.
#pragma once
#include <opencv2/core.hpp>
#include <vector>

#include "imaging/livestack/settings.h"

namespace cv {
class Feature2D;
}

namespace livestack {

class StarMatcher {
 public:
  explicit StarMatcher(const StarOptions& options) : options_(options) {}
  void set_reference(cv::Mat grey);
  LiveStackStatus match(cv::Mat grey, cv::Matx33d& homography);  // Stacked: found, and the stars bear it out

 private:
  struct Field {
    size_t found = 0;                // some of them may be too close to the border for a descriptor
    std::vector<cv::Point2f> stars;  // one for each row of descriptors
    cv::Mat descriptors;
  };
  Field describe(cv::Mat& grey);

  const StarOptions options_;
  cv::Ptr<cv::Feature2D> brisk_;  // takes longer to make than a frame to stack
  Field reference_;
  cv::Matx33d last_ = cv::Matx33d::eye();  // of the last frame that matched
};

}  // namespace livestack
