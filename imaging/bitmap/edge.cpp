#include <cmath>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

uint8_t magnitude(int a, int b) {
  // Single precision holds the sum exactly, since it lies below 2^24.
  return static_cast<uint8_t>(std::min(255.0f, std::sqrt(static_cast<float>(a * a + b * b))));
}

// Filters the part of a row whose bytes have all their neighbours. step is the number of bytes from one column to the
// next.
ROW_FUNCTION void sobel_row(const uint8_t* in, ptrdiff_t stride, int step, int count, uint8_t* out) {
  const uint8_t *above = in + stride, *below = in - stride;
  for (int i = 0; i < count; ++i) {
    const int l = i - step, r = i + step;
    out[i] = magnitude(below[l] + 2 * below[i] + below[r] - above[l] - 2 * above[i] - above[r],
                       above[r] + 2 * in[r] + below[r] - above[l] - 2 * in[l] - below[l]);
  }
}

ROW_FUNCTION void roberts_row(const uint8_t* in, ptrdiff_t stride, int step, int count, uint8_t* out) {
  const uint8_t* below = in - stride;
  for (int i = 0; i < count; ++i) out[i] = magnitude(below[i] - in[i + step], in[i] - below[i + step]);
}

// Applies a gradient filter. Rows and columns at the edge, which lack neighbours, repeat the results next to them.
Result gradient(PackedDib& image, bool sobel) {
  const int depth = depth_of(image), first_inner = sobel ? 1 : 0;
  const int least = sobel ? 3 : 2;
  if (depth < 8) return Result::Failed;
  if (image.width() < least || image.height() < least) return Result::Unchanged;
  return run_passes(image, 1, [&](const DibView& in, const DibEdit& out) {
    const int step = depth / 8, left = first_inner * step, right = (in.width - 1) * step;
    const int lowest = 1, highest = in.height - 1 - first_inner;
    platform::for_rows(in.height, [&](int first, int last) {
      for (int y = first; y < last; ++y) {
        const uint8_t* from = in.row(std::clamp(y, lowest, highest)) + left;
        uint8_t* row = out.row(y);
        (sobel ? sobel_row : roberts_row)(from, static_cast<ptrdiff_t>(in.stride), step, right - left, row + left);
        memcpy(row + right, row + right - step, static_cast<size_t>(step));
        memmove(row, row + left, static_cast<size_t>(step));
      }
    });
  });
}

}  // namespace

Result dib_edge_filter(PackedDib& image, DibFilterSize size, int passes, int strength, DibEdgeFilter filter) {
  static constexpr const char* kKernels[][3] = {
      {},
      {},
      {"sculpt ", "sculpt ", "sculpt "},
      {"laplace 3x3", "laplace 5x5", "laplace 7x7"},
      {},
      {"horzedge 3x3", "horzedge 5x5", "horzedge 7x7"},
      {"vertedge 3x3", "vertedge 5x5", "vertedge 7x7"},
  };
  if (filter == kEdgeSobel || filter == kEdgeRoberts) return gradient(image, filter == kEdgeSobel);
  if (filter == kEdgeVariance) return Result::Unchanged;  // this filter is not implemented
  if (filter == kEdgeSculpt) size = kSizeSmall;
  if (size < kSizeSmall || size > kSizeLarge) return Result::Failed;
  return dib_convolve(image, *dib_builtin_kernel(kKernels[filter][size]), passes, strength);
}
