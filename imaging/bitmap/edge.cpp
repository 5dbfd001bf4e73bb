#include <cmath>
#include <limits>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

template <class Sample>
Sample magnitude(int a, int b) {
  const auto x = static_cast<float>(a), y = static_cast<float>(b);  // exact for bytes: all stays below 2^24
  return static_cast<Sample>(std::min<float>(std::numeric_limits<Sample>::max(), std::sqrt(x * x + y * y)));
}

// One row of inner samples; step: samples from one column to the next.
template <class Sample>
ROW_FUNCTION void sobel_row(const Sample* in, ptrdiff_t stride, int step, int count, Sample* out) {
  const Sample *above = in + stride, *below = in - stride;
  for (int i = 0; i < count; ++i) {
    const int l = i - step, r = i + step;
    out[i] = magnitude<Sample>(below[l] + 2 * below[i] + below[r] - above[l] - 2 * above[i] - above[r],
                               above[r] + 2 * in[r] + below[r] - above[l] - 2 * in[l] - below[l]);
  }
}

template <class Sample>
ROW_FUNCTION void roberts_row(const Sample* in, ptrdiff_t stride, int step, int count, Sample* out) {
  const Sample* below = in - stride;
  for (int i = 0; i < count; ++i) out[i] = magnitude<Sample>(below[i] - in[i + step], in[i] - below[i + step]);
}

// Rows and columns without all their neighbours repeat the next ones.
Result gradient(PackedDib& image, bool sobel) {
  const int depth = depth_of(image), first_inner = sobel ? 1 : 0;
  const int least = sobel ? 3 : 2;
  if (depth < 8) return Result::Failed;
  if (image.width() < least || image.height() < least) return Result::Unchanged;
  return run_sample_passes(image, 1, [&](const auto& in, const auto& out) {
    using Sample = std::remove_pointer_t<decltype(out.rows)>;
    const int step = depth / 8, left = first_inner * step, right = (in.width - 1) * step;
    const int lowest = 1, highest = in.height - 1 - first_inner;
    platform::for_rows(in.height, [&](int first, int last) {
      for (int y = first; y < last; ++y) {
        const Sample* from = in.row(std::clamp(y, lowest, highest)) + left;
        Sample* row = out.row(y);
        (sobel ? sobel_row<Sample> : roberts_row<Sample>)(from, static_cast<ptrdiff_t>(in.stride), step, right - left,
                                                          row + left);
        std::copy_n(row + right - step, step, row + right);
        if (left > 0) std::copy_n(row + left, step, row);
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
  if (filter == kEdgeVariance) return Result::Unchanged;  // nothing is computed
  if (filter == kEdgeSculpt) size = kSizeSmall;
  if (size < kSizeSmall || size > kSizeLarge) return Result::Failed;
  return dib_convolve(image, *dib_builtin_kernel(kKernels[filter][size]), passes, strength);
}
