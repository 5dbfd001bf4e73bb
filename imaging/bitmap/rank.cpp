#include "imaging/bitmap/engine.h"
#include "imaging/bitmap/pixels.h"
#include "platform/row_function.h"

using namespace bitmap;

namespace {

// Finds, in the window around each byte, the largest value that has at most `rank` smaller ones. The value is found bit
// by bit from the top, by counting the samples below each guess. Nothing is sorted, and every step is the same for all
// bytes, so the processor can handle many of them at once. step is the number of bytes from one column to the next.
template <int side>
ROW_FUNCTION void rank_row(const uint8_t* in, ptrdiff_t stride, int step, int count, int rank, uint8_t* out) {
  constexpr int kPiece = 512, kReach = side / 2;
  uint8_t found[kPiece], guess[kPiece], below[kPiece];
  for (int start = 0; start < count; start += kPiece) {
    const int piece = std::min(kPiece, count - start);
    for (int i = 0; i < piece; ++i) found[i] = 0;
    for (int bit = 128; bit != 0; bit /= 2) {
      for (int i = 0; i < piece; ++i) {
        guess[i] = static_cast<uint8_t>(found[i] | bit);
        below[i] = 0;
      }
      for (int dy = -kReach; dy <= kReach; ++dy) {
        const uint8_t* p = in + start + dy * stride - kReach * step;
        for (int i = 0; i < piece; ++i) {
          uint8_t n = below[i];
          for (int dx = 0; dx < side; ++dx) n = static_cast<uint8_t>(n + (p[i + dx * step] < guess[i]));
          below[i] = n;
        }
      }
      for (int i = 0; i < piece; ++i) found[i] = below[i] <= rank ? guess[i] : found[i];
    }
    memcpy(out + start, found, static_cast<size_t>(piece));
  }
}

}  // namespace

Result dib_rank_filter(PackedDib& image, int side, int passes, int rank) {
  const int depth = depth_of(image);
  const auto run = side == 3 ? rank_row<3> : side == 5 ? rank_row<5> : side == 7 ? rank_row<7> : nullptr;
  if (depth < 8 || !run || rank < 0 || rank > 100) return Result::Failed;
  const int bytes = depth / 8, reach = side / 2, place = rank * (side * side - 1) / 100;
  // Pixels so near to an edge that the filter's square would reach beyond the image keep their values.
  return run_passes(image, passes, [&](const DibView& in, const DibEdit& out) {
    platform::for_rows(in.height, [&](int first, int last) {
      for (int y = first; y < last && !platform::cancelled(); ++y) {
        memcpy(out.row(y), in.row(y), in.stride);
        if (y >= reach && y < in.height - reach && in.width >= side)
          run(in.row(y) + reach * bytes, static_cast<ptrdiff_t>(in.stride), bytes, (in.width - 2 * reach) * bytes,
              place, out.row(y) + reach * bytes);
      }
    });
  });
}
