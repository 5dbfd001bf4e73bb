// Bundle adjustment: refines the focal length and rotation that were estimated for the camera of each image in a
// panorama. The values of all images are adjusted together.
#pragma once
#include <opencv2/stitching/detail/camera.hpp>
#include <opencv2/stitching/detail/matchers.hpp>
#include <vector>

// Adjusts the cameras so that matching features come as near to each other as possible. The distances are measured
// between rays in space or, with by_reprojection, between points in the images. Only by_reprojection also adjusts the
// centre of each image. Pairs of images below the confidence don't count. Afterwards all rotations are relative to the
// camera in the middle of the panorama. The results are those of cv::detail::BundleAdjusterRay and
// BundleAdjusterReproj, in a fraction of the time. If there is no solution, the cameras stay as they were.
void bundle_adjust(const std::vector<cv::detail::ImageFeatures>& features,
                   const std::vector<cv::detail::MatchesInfo>& pairs, double confidence, bool by_reprojection,
                   std::vector<cv::detail::CameraParams>& cameras);
