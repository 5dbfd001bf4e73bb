// The frame of all tools that replace the pixels of an image.
#pragma once
#include <functional>
#include <opencv2/core.hpp>

#include "platform/change.h"

// Gives the filter a matrix over the image's pixels and one of the same size and type over new pixels, which take their
// place when all went well; the filter may also put a matrix of its own there. Depths as in filters.h.
Result filter_image(PackedDib& image, const std::function<void(const cv::Mat& from, cv::Mat& to)>& filter);

// The same for filters of one plane: of a colour image they get the given channel of another colour space.
struct PlaneOf {
  int there, back;  // cv::ColorConversionCodes
  int channel;
};
Result filter_plane(PackedDib& image, const PlaneOf& colour,
                    const std::function<void(const cv::Mat& from, cv::Mat& to)>& filter);
