// How far inside its object each point lies.
#pragma once
#include <opencv2/core.hpp>

constexpr int kDepthSteps = 16;  // depths are in sixteenths of a pixel

struct Shades {
  cv::Mat grey;
  double border;   // the level between the objects, which are darker, and the ground
  double unclear;  // part of a pixel, up to 1: a hard edge has no greys that tell where in it the border runs
};

// mask: 255 where there are objects. The way from each of their points to the border, which runs between the pixels,
// where the grey crosses its level: whole pixels tell too little of small objects. 32 bits; of no meaning on the
// ground. Empty: there is no ground.
cv::Mat depths_of(const cv::Mat& mask, const Shades&);
