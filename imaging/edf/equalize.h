// Brings the images of a stack to the brightness of the last one, colour by colour, before they are aligned.
#pragma once
#include <array>

#include "imaging/edf/geometry.h"
#include "platform/packed_dib.h"

using EdfSums = std::array<int64_t, 3>;  // sums of blue, green and red over a grid of pixels; each sum is at least 1

EdfSums edf_colour_sums(const EdfGeometry& geometry, const PackedDib& image);

// Returns the image with the brightness of the reference, or the image itself if both are about equally bright. If a
// colour of a pixel would pass 255, all three colours of the pixel are lowered in the same proportion, so that the
// brightest becomes 255.
PackedDib edf_equalize_brightness(const PackedDib& image, const EdfSums& sums, const EdfSums& reference);
