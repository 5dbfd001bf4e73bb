#include <cstdlib>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

struct Tap {
  ptrdiff_t offset = 0;  // distance from the pixel in bytes
  int32_t weight = 0;
};

struct Convolution {
  std::vector<Tap> taps;            // their number is a multiple of four, so the last ones may have a weight of 0
  int64_t lowest = 0, highest = 0;  // the lowest and highest possible sum of weighted samples
  int64_t divisor = 1;
  int32_t bias = 0, strength = 10;
};

constexpr int64_t kExact = 1 << 24;  // below this, a division in single precision gives the right whole number

template <class Sum>
ROW_FUNCTION void add_taps(const uint8_t* in, const Tap* tap, int count, Sum* __restrict sums) {
  const uint8_t *a = in + tap[0].offset, *b = in + tap[1].offset, *c = in + tap[2].offset, *d = in + tap[3].offset;
  const auto wa = static_cast<Sum>(tap[0].weight), wb = static_cast<Sum>(tap[1].weight);
  const auto wc = static_cast<Sum>(tap[2].weight), wd = static_cast<Sum>(tap[3].weight);
  for (int i = 0; i < count; ++i)
    sums[i] = static_cast<Sum>(sums[i] + static_cast<Sum>(a[i] * wa) + static_cast<Sum>(b[i] * wb) +
                               static_cast<Sum>(c[i] * wc) + static_cast<Sum>(d[i] * wd));
}

template <class Sum>
ROW_FUNCTION void finish_row(const uint8_t* in, const Sum* sums, int count, const Convolution& c,
                             uint8_t* __restrict out) {
  const auto lowest = static_cast<int32_t>(c.lowest);
  const auto divisor = static_cast<float>(c.divisor);
  const int32_t strength = c.strength, bias = c.bias;
  if (strength == 10) {
    for (int i = 0; i < count; ++i)
      out[i] = to_byte(static_cast<int32_t>(static_cast<float>(sums[i] + lowest) / divisor) + bias);
    return;
  }
  for (int i = 0; i < count; ++i) {
    const auto value = static_cast<int32_t>(static_cast<float>(sums[i] + lowest) / divisor);
    out[i] = to_byte(in[i] + strength * (value - in[i]) / 10 + bias);
  }
}

// Filters a row. `sums` holds how far the sum for each byte lies above c.lowest, so that no value is negative. Sum is
// uint16_t if all values fit into 16 bits, or else int32_t.
template <class Sum>
void convolve_row(const uint8_t* in, int count, const Convolution& c, uint8_t* out) {
  constexpr int kPiece = 1024;
  Sum sums[kPiece];
  for (int start = 0; start < count; start += kPiece) {
    const int piece = std::min(kPiece, count - start);
    std::fill(sums, sums + piece, static_cast<Sum>(-c.lowest));
    for (size_t t = 0; t < c.taps.size(); t += 4) add_taps(in + start, &c.taps[t], piece, sums);
    finish_row(in + start, sums, piece, c, out + start);
  }
}

void convolve_row_wide(const uint8_t* in, int count, const Convolution& c, uint8_t* out) {
  for (int i = 0; i < count; ++i) {
    int64_t sum = 0;
    for (const Tap& tap : c.taps) sum += int64_t{tap.weight} * in[i + tap.offset];
    const __int128 value = sum / c.divisor;
    const __int128 result = in[i] + c.strength * (value - in[i]) / 10 + c.bias;
    out[i] = static_cast<uint8_t>(result < 0 ? 0 : result > 255 ? 255 : result);
  }
}

}  // namespace

Result dib_convolve(PackedDib& image, const DibKernel& kernel, int passes, int strength) {
  const int depth = depth_of(image);
  if (depth < 8 || !dib_kernel_valid(kernel)) return Result::Failed;
  const DibView view = image.view();
  const int bytes = depth / 8;
  Convolution c;
  c.bias = kernel.bias;
  c.strength = strength;
  int64_t total = 0;
  for (size_t i = 0; i < kernel.points.size(); ++i) {
    const int32_t weight = kernel.weights[i];
    if (weight == 0) continue;
    const Point32 point = kernel.points[i];
    c.taps.push_back({point.y * static_cast<ptrdiff_t>(view.stride) + point.x * bytes, weight});
    (weight < 0 ? c.lowest : c.highest) += 255 * int64_t{weight};
    total += weight;
  }
  c.taps.resize((c.taps.size() + 3) / 4 * 4);
  if (total != 0) c.divisor = total;
  const bool small = std::max(-c.lowest, c.highest) < kExact && std::abs(int64_t{c.bias}) < kExact &&
                     std::abs(int64_t{strength}) <= 100;
  const auto run = !small                               ? convolve_row_wide
                   : c.highest - c.lowest <= UINT16_MAX ? convolve_row<uint16_t>
                                                        : convolve_row<int32_t>;

  // Pixels whose kernel reaches beyond the image keep their values.
  const int left = kernel.anchor_x, right = kernel.width - 1 - left;
  const int upper = kernel.anchor_y, lower = kernel.height - 1 - upper;
  const int fitting = view.width - left - right;
  return run_passes(image, passes, [&](const DibView& in, const DibEdit& out) {
    platform::for_rows(in.height, [&](int first, int last) {
      for (int y = first; y < last && !platform::cancelled(); ++y) {
        const uint8_t* from = in.row(y);
        uint8_t* to = out.row(y);
        if (fitting < 1 || y < lower || y >= in.height - upper) {
          memcpy(to, from, in.stride);
          continue;
        }
        memcpy(to, from, static_cast<size_t>(left * bytes));
        run(from + left * bytes, fitting * bytes, c, to + left * bytes);
        const int rest = (left + fitting) * bytes;
        memcpy(to + rest, from + rest, static_cast<size_t>(right * bytes));
      }
    });
  });
}
