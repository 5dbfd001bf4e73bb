// The neighbourhood of a pixel that a filter looks at: offsets from an anchor. A convolution also uses their weights,
// morphology doesn't.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

struct DibKernel {
  int32_t width = 0, height = 0;
  int32_t anchor_x = 0, anchor_y = 0;  // column from the left and row from the top
  int32_t bias = 0;                    // is added to every result
  std::vector<Point32> points;   // offsets from the anchor, with x to the right and y towards the top of the picture
  std::vector<int32_t> weights;  // has a weight for each point; all are 0 in a structuring element
  std::string name;
};

// Returns the built-in kernels, which live as long as the program.
const std::vector<DibKernel>& dib_builtin_kernels();
const DibKernel* dib_builtin_kernel(std::string_view name);  // returns null if there is no kernel of that name

// Whether the sides are 1..255, the anchor and all points lie inside, no point occurs twice, and each point has a
// weight. Filters refuse other kernels, so check a kernel from a file when it is read.
bool dib_kernel_valid(const DibKernel& kernel);
