// The kernel ocl_pipeline, and the layout of the buffers that it shares with the host.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "camera/geometry.h"

// Returns the source in OpenCL C 1.2. It must be built with BIT_DEPTH, T_MAX (the greatest sample), one of BAYER_GBRG,
// BAYER_RGGB, BAYER_BGGR and BAYER_GRBG, and CL_KHR_INT64_BASE_ATOMICS where the device has them.
std::string ocl_kernel_source();

// The parameters of one run. Rectangles count in the full frame; switches are 0 or 1.
struct OclParameters {
  PictureRect frame;  // The part that the frame buffer holds. It begins with the same colours as the full frame.
  PictureRect white_area, black_area;
  int32_t unused = 0;
  int32_t linear = 0, negative = 0, count = 0, sum_white = 0, sum_black = 0, levels = 0, flip_x = 0, flip_y = 0;
  bool wants_statistics() const { return count || sum_white; }
};
static_assert(sizeof(OclParameters) == 84 && offsetof(OclParameters, count) == 60);

// Where each table begins in the table buffer, counted in tables of T_MAX + 1 entries as wide as a sample.
enum class OclTable : size_t {
  Linear = 1,
  WhiteBalance = 2,  // three tables, for red, green and blue
  Tone = 5,
  Levels = 6,  // three tables, for red, green and blue
  Matrix = 9,  // an OclMatrix
};
// Factors in 1/16384; rows give output red, green and blue. The kernel multiplies in 64 bits: tables of the products
// would overflow.
using OclMatrix = std::array<int32_t, 9>;

// The statistics buffer. Behind these sums it has four times T_MAX + 1 counts of 32 bits: red, green, blue and luma,
// before the levels.
struct OclSums {
  std::array<uint64_t, 3> white;  // sums of red, green and blue within the white area, before any table
  uint64_t clipped;               // clipped samples within the white area
  uint64_t unused;
};
