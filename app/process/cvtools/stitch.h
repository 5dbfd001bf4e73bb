// One panorama from overlapping images.
#pragma once
#include <atomic>
#include <functional>
#include <span>

#include "platform/packed_dib.h"

// As the settings hold them, under these names; the defaults are theirs too. Values outside a range mean what the
// comment says last.
struct StitchOptions {
  int direction = 0;  // straighten: 0 horizontally, 1 vertically, else not
  int wraptype = 1;   // 0 plane, 1 cylinder, 3 fisheye, 4 stereographic, 5 Mercator, 6 transverse Mercator, else sphere
  int seamfinder = 2;            // 0 none, 1 Voronoi, 3 graph cut on colour and gradient, else graph cut on colour
  int exposurecompensation = 2;  // 0 none, 1 gain, else gain in blocks
  int bundleadjust = 0;          // 1 by reprojection error, else by ray error
  int matchconf = 65;            // hundredths
  int confthresh = 100;          // hundredths, 1..100, else 100
  int matchstrength = 25;        // number of features: 45 for each, and 500
  int blendstrength = 5;         // percent, 1..100, else 5
};

// Images of 24 or 8 bits, also of different sizes. Returns a 24-bit image with the resolution of the first one, or
// null: cancelled, fewer than two images that fit together, or a result too large for the machine. It throws nothing,
// so there is no ipex_stitch_safe beside it. Runs on the calling thread for seconds to minutes; a set flag ends it
// within a second. progress gets percentages, never falling, 100 when the result is there.
PackedDib ipex_stitch(std::span<const PackedDib> images, const StitchOptions& options,
                      const std::function<void(int)>& progress, const std::atomic<bool>& cancel);
