#include <cstdlib>
#include <limits>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

struct Tap {
  ptrdiff_t offset = 0;  // in bytes from the pixel
  int32_t weight = 0;
};

struct Convolution {
  std::vector<Tap> taps;            // a multiple of four: the last ones may weigh nothing
  int64_t lowest = 0, highest = 0;  // of all sums that there can be
  int64_t divisor = 1;
  int32_t bias = 0, strength = 10;
};

constexpr int64_t kExact = 1 << 24;  // whole numbers below divide exactly in single precision

template <class Sample, class Sum>
ROW_FUNCTION void add_taps(const Sample* in, const Tap* tap, int count, Sum* __restrict sums) {
  const Sample *a = in + tap[0].offset, *b = in + tap[1].offset, *c = in + tap[2].offset, *d = in + tap[3].offset;
  const auto wa = static_cast<Sum>(tap[0].weight), wb = static_cast<Sum>(tap[1].weight);
  const auto wc = static_cast<Sum>(tap[2].weight), wd = static_cast<Sum>(tap[3].weight);
  for (int i = 0; i < count; ++i)
    sums[i] = static_cast<Sum>(sums[i] + static_cast<Sum>(a[i] * wa) + static_cast<Sum>(b[i] * wb) +
                               static_cast<Sum>(c[i] * wc) + static_cast<Sum>(d[i] * wd));
}

template <class Sample, class Sum>
ROW_FUNCTION void finish_row(const Sample* in, const Sum* sums, int count, const Convolution& c,
                             Sample* __restrict out) {
  using Real = std::conditional_t<sizeof(Sample) == 1, float, double>;
  constexpr int32_t kWhite = std::numeric_limits<Sample>::max();
  const auto lowest = static_cast<int32_t>(c.lowest * (kWhite / 255));
  const auto divisor = static_cast<Real>(c.divisor);
  const int32_t strength = c.strength, bias = c.bias * (kWhite / 255);
  if (strength == 10) {
    for (int i = 0; i < count; ++i) {
      const int32_t value = static_cast<int32_t>(static_cast<Real>(sums[i] + lowest) / divisor) + bias;
      out[i] = static_cast<Sample>(std::clamp(value, 0, kWhite));
    }
    return;
  }
  for (int i = 0; i < count; ++i) {
    const auto value = static_cast<int32_t>(static_cast<Real>(sums[i] + lowest) / divisor);
    out[i] = static_cast<Sample>(std::clamp(in[i] + strength * (value - in[i]) / 10 + bias, 0, kWhite));
  }
}

// Sum is int32_t, or uint16_t where that tells all sums apart: it counts from the lowest one.
template <class Sample, class Sum>
void convolve_row(const Sample* in, int count, const Convolution& c, Sample* out) {
  constexpr int kPiece = 1024, kWhite = std::numeric_limits<Sample>::max();
  Sum sums[kPiece];
  for (int start = 0; start < count; start += kPiece) {
    const int piece = std::min(kPiece, count - start);
    std::fill(sums, sums + piece, static_cast<Sum>(-c.lowest * (kWhite / 255)));
    for (size_t t = 0; t < c.taps.size(); t += 4) add_taps(in + start, &c.taps[t], piece, sums);
    finish_row(in + start, sums, piece, c, out + start);
  }
}

template <class Sample>
void convolve_row_wide(const Sample* in, int count, const Convolution& c, Sample* out) {
  constexpr int kWhite = std::numeric_limits<Sample>::max();
  for (int i = 0; i < count; ++i) {
    int64_t sum = 0;
    for (const Tap& tap : c.taps) sum += int64_t{tap.weight} * in[i + tap.offset];
    const __int128 value = sum / c.divisor;
    const __int128 result = in[i] + c.strength * (value - in[i]) / 10 + c.bias * int64_t{kWhite / 255};
    out[i] = static_cast<Sample>(result < 0 ? 0 : result > kWhite ? kWhite : result);
  }
}

ROW_FUNCTION void finish_row(const float* in, const double* sums, int count, double divisor, double strength,
                             float* __restrict out) {
  for (int i = 0; i < count; ++i) out[i] = static_cast<float>(in[i] + strength * (sums[i] / divisor - in[i]) / 10);
}

// Of floats, which have no bias: nothing is cut or rounded, and what is no number stays none.
void convolve_row(const float* in, int count, const Convolution& c, float* out) {
  constexpr int kPiece = 1024;
  double sums[kPiece];
  for (int start = 0; start < count; start += kPiece) {
    const int piece = std::min(kPiece, count - start);
    std::fill(sums, sums + piece, 0);
    for (size_t t = 0; t < c.taps.size(); t += 4) add_taps(in + start, &c.taps[t], piece, sums);
    finish_row(in + start, sums, piece, static_cast<double>(c.divisor), c.strength, out + start);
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
  const auto run = !small                               ? convolve_row_wide<uint8_t>
                   : c.highest - c.lowest <= UINT16_MAX ? convolve_row<uint8_t, uint16_t>
                                                        : convolve_row<uint8_t, int32_t>;
  // Sums of 16 bits, made stronger, must fit into 32.
  const bool small_deep = small && kSamplesPerLevel * (c.highest - c.lowest + std::abs(int64_t{c.bias})) *
                                           std::max(std::abs(strength), 10) <=
                                       INT32_MAX;
  const auto run_deep = small_deep ? convolve_row<uint16_t, int32_t> : convolve_row_wide<uint16_t>;

  // Pixels around which the kernel does not fit keep their values.
  const int left = kernel.anchor_x, right = kernel.width - 1 - left;
  const int upper = kernel.anchor_y, lower = kernel.height - 1 - upper;
  const int fitting = view.width - left - right;
  return run_float_passes(image, passes, [&](const auto& in, const auto& out) {
    using Sample = std::remove_pointer_t<decltype(out.rows)>;
    platform::for_rows(in.height, [&](int first, int last) {
      for (int y = first; y < last && !platform::cancelled(); ++y) {
        const Sample* from = in.row(y);
        Sample* to = out.row(y);
        if (fitting < 1 || y < lower || y >= in.height - upper) {
          std::copy_n(from, in.stride, to);
          continue;
        }
        std::copy_n(from, left * bytes, to);
        if constexpr (sizeof(Sample) == 1)
          run(from + left * bytes, fitting * bytes, c, to + left * bytes);
        else if constexpr (std::is_same_v<Sample, float>)
          convolve_row(from + left * bytes, fitting * bytes, c, to + left * bytes);
        else
          run_deep(from + left * bytes, fitting * bytes, c, to + left * bytes);
        const int rest = (left + fitting) * bytes;
        std::copy_n(from + rest, right * bytes, to + rest);
      }
    });
  });
}
