// The surface on which a panorama is laid out. The rotation of an image's camera tells where the image lies on it.
#pragma once
#include <memory>
#include <opencv2/core.hpp>

#include "imaging/tools/stitch.h"

class WarpSurface {
 public:
  // scale is the number of pixels for a radian, and should be near the focal length.
  static std::unique_ptr<WarpSurface> create(StitchProjection type, float scale);
  virtual ~WarpSurface() = default;

  // Returns the rectangle of the surface that an image covers. `camera` is the matrix of the image's camera and
  // `rotation` the camera's rotation, both as CV_32F. Throws cv::Exception if the rectangle is far too large, as after
  // a poor estimate of the camera.
  virtual cv::Rect place(cv::Size size, const cv::Mat& camera, const cv::Mat& rotation) = 0;
  // Returns the same rectangle as place(). Also makes `warped`, the image as it looks in this rectangle, and `mask`,
  // which is 255 where `warped` has data.
  virtual cv::Rect warp(const cv::Mat& image, const cv::Mat& camera, const cv::Mat& rotation, cv::Mat& warped,
                        cv::Mat& mask) = 0;
};
