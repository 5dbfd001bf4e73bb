#include <concepts>
#include <limits>

#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/pixels.h"
#include "platform/ordered_float.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

// The value with at most `rank` smaller ones in the window around each byte: found bit by bit from the top, by counting
// the samples below each guess. No sorting, and every step is the same for a whole vector of bytes. step: bytes from
// one column to the next.
template <int side, std::unsigned_integral Sample>
ROW_FUNCTION void rank_row(const Sample* in, ptrdiff_t stride, int step, int count, int rank, Sample* out) {
  constexpr int kPiece = 512, kReach = side / 2;
  Sample found[kPiece], guess[kPiece], below[kPiece];
  const auto place = static_cast<Sample>(rank);
  for (int start = 0; start < count; start += kPiece) {
    const int piece = std::min(kPiece, count - start);
    for (int i = 0; i < piece; ++i) found[i] = 0;
    for (Sample bit = std::numeric_limits<Sample>::max() / 2 + 1; bit != 0; bit /= 2) {
      for (int i = 0; i < piece; ++i) {
        guess[i] = static_cast<Sample>(found[i] | bit);
        below[i] = 0;
      }
      for (int dy = -kReach; dy <= kReach; ++dy) {
        const Sample* p = in + start + dy * stride - kReach * step;
        for (int i = 0; i < piece; ++i) {
          Sample n = below[i];
          for (int dx = 0; dx < side; ++dx) n = static_cast<Sample>(n + (p[i + dx * step] < guess[i]));
          below[i] = n;
        }
      }
      for (int i = 0; i < piece; ++i) found[i] = below[i] <= place ? guess[i] : found[i];
    }
    std::copy_n(found, piece, out + start);
  }
}

template <int side>
void rank_row(const float* in, ptrdiff_t stride, int step, int count, int rank, float* out) {
  constexpr int kReach = side / 2;
  const int width = count + 2 * kReach * step;
  std::vector<uint32_t> rows(static_cast<size_t>(side * width)), found(static_cast<size_t>(count));
  for (int y = 0; y < side; ++y)
    std::transform(in + (y - kReach) * stride - kReach * step, in + (y - kReach) * stride - kReach * step + width,
                   rows.begin() + y * width, platform::ordered);
  rank_row<side>(&rows[static_cast<size_t>(kReach * (width + step))], width, step, count, rank, found.data());
  std::ranges::transform(found, out, platform::from_ordered);
}

}  // namespace

Result dib_rank_filter(PackedDib& image, int side, int passes, int rank) {
  const int depth = depth_of(image);
  if (depth < 8 || (side != 3 && side != 5 && side != 7) || rank < 0 || rank > 100) return Result::Failed;
  const int bytes = depth / 8, reach = side / 2, most = side * side - 1, darker = rank * most / 100;
  const bool dark = dib_has_floats(image) && image.level_scale().white < image.level_scale().black;
  const int place = dark ? most - darker : darker;  // the smallest float may be the brightest
  // Pixels whose window reaches beyond the image keep their values.
  return run_float_passes(image, passes, [&](const auto& in, const auto& out) {
    using Sample = std::remove_pointer_t<decltype(out.rows)>;
    using Run = void (*)(const Sample*, ptrdiff_t, int, int, int, Sample*);
    const Run run = side == 3 ? Run{rank_row<3>} : side == 5 ? Run{rank_row<5>} : Run{rank_row<7>};
    platform::for_rows(in.height, [&](int first, int last) {
      for (int y = first; y < last && !platform::cancelled(); ++y) {
        std::copy_n(in.row(y), in.stride, out.row(y));
        if (y >= reach && y < in.height - reach && in.width >= side)
          run(in.row(y) + reach * bytes, static_cast<ptrdiff_t>(in.stride), bytes, (in.width - 2 * reach) * bytes,
              place, out.row(y) + reach * bytes);
      }
    });
  });
}
