// The last step of finding how the cameras of a panorama stood: all of them together.
#pragma once
#include <opencv2/stitching/detail/camera.hpp>
#include <opencv2/stitching/detail/matchers.hpp>
#include <vector>

// Moves the cameras until matching features fall together as well as can be: as rays in space, or with by_reprojection
// as points in the images, which also finds the centre of each. Pairs count from the given confidence up.
// Rotations become relative to the camera in the middle. Comes to what cv::detail::BundleAdjusterRay and
// BundleAdjusterReproj come to, in a fraction of the time. Cameras that come to nothing are left as they were.
void bundle_adjust(const std::vector<cv::detail::ImageFeatures>& features,
                   const std::vector<cv::detail::MatchesInfo>& pairs, double confidence, bool by_reprojection,
                   std::vector<cv::detail::CameraParams>& cameras);
