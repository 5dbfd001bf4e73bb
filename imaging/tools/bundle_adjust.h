// Bundle adjustment: refines the cameras of a panorama, all of them together.
#pragma once
#include <opencv2/stitching/detail/camera.hpp>
#include <opencv2/stitching/detail/matchers.hpp>
#include <vector>

// Minimises the distances between matching features. They are measured between rays in space, or with by_reprojection
// between points in the images, which also finds the centre of each image. Pairs below the confidence don't count.
// Rotations become relative to the camera in the middle. The results are those of cv::detail::BundleAdjusterRay and
// BundleAdjusterReproj, in a fraction of the time. Without a solution the cameras are left as they were.
void bundle_adjust(const std::vector<cv::detail::ImageFeatures>& features,
                   const std::vector<cv::detail::MatchesInfo>& pairs, double confidence, bool by_reprojection,
                   std::vector<cv::detail::CameraParams>& cameras);
