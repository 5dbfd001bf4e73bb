// The layout of a panorama of a flat specimen, which was moved under the camera. Such images don't tell a focal length,
// so with the usual model, a turning camera, the panorama could get any size.
#pragma once
#include <opencv2/stitching/detail/camera.hpp>
#include <opencv2/stitching/detail/matchers.hpp>
#include <span>
#include <vector>

// Returns cameras that only shift and turn the images, for the plane projection. Only pairs of at least this confidence
// count. Returns no cameras if these pairs don't connect all images, or if they show perspective or a change of scale.
// `details` has the result of detail_of (see stitch_match.h) for each image, in the order of `features`.
std::vector<cv::detail::CameraParams> flat_mosaic(const std::vector<cv::detail::ImageFeatures>& features,
                                                  const std::vector<cv::detail::MatchesInfo>& pairs, double confidence,
                                                  std::span<const cv::Mat> details);
