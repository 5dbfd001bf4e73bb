// The OpenCL kernel ocl_pipeline, and the layout of the buffers that it shares with the host.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "camera/geometry.h"

// Returns the source in OpenCL C 1.2. It must be built with BIT_DEPTH, T_MAX (the greatest sample), one of BAYER_GBRG,
// BAYER_RGGB, BAYER_BGGR and BAYER_GRBG, and CL_KHR_INT64_BASE_ATOMICS where the device has them.
std::string ocl_kernel_source();

// The parameters of one run. Rectangles are in pixels of the full frame; switches are 0 or 1.
struct OclParameters {
  PictureRect frame;  // The part that the frame buffer holds. Its Bayer pattern must begin like that of the full frame.
  PictureRect white_area, black_area;
  int32_t unused = 0;
  int32_t linear = 0, negative = 0, count = 0, sum_white = 0, sum_black = 0, levels = 0, flip_x = 0, flip_y = 0;
  bool wants_statistics() const { return count || sum_white; }
};
static_assert(sizeof(OclParameters) == 84 && offsetof(OclParameters, count) == 60);

// Where each table begins in the table buffer, in units of a table. A table has T_MAX + 1 entries, which are as wide as
// a sample.
enum class OclTable : size_t {
  Linear = 1,
  WhiteBalance = 2,  // three tables, for red, green and blue
  Tone = 5,
  Levels = 6,  // three tables, for red, green and blue
  Matrix = 9,  // an OclMatrix
};
// A matrix of factors in units of 1/16384, whose rows give red, green and blue. The kernel needs 64 bits for the
// products of factors and samples.
using OclMatrix = std::array<int32_t, 9>;

// The beginning of the statistics buffer. Behind these sums it has four histograms of T_MAX + 1 counts, with 32 bits
// each: red, green, blue and luma. They are counted before the levels are applied.
struct OclSums {
  std::array<uint64_t, 3> white;  // sums of red, green and blue within the white area, before any table is applied
  uint64_t clipped;               // number of clipped samples within the white area
  uint64_t unused;
};
