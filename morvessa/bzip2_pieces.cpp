#include "morvessa/bzip2_pieces.h"

#include <algorithm>
#include <atomic>

#include "platform/bytes.h"
#include "platform/bzip2.h"
#include "platform/parallel.h"

namespace morvessa {
namespace {

constexpr size_t kPiece = 900000;

size_t piece_count(size_t size) {
  return (size + kPiece - 1) / kPiece;
}

template <class Byte>
std::span<Byte> piece_of(std::span<Byte> data, int i) {
  const size_t at = kPiece * static_cast<size_t>(i);
  return data.subspan(at, std::min(kPiece, data.size() - at));
}

}  // namespace

Bytes pack_pieces(std::span<const uint8_t> data) {
  std::vector<Bytes> pieces(piece_count(data.size()));
  platform::for_rows(static_cast<int>(pieces.size()), [&](int first, int last) {
    for (int i = first; i < last; ++i) {
      pieces[static_cast<size_t>(i)] = platform::pack_bzip2(piece_of(data, i));
      pieces[static_cast<size_t>(i)].shrink_to_fit();
    }
  });
  platform::ByteWriter out;
  out.u32(static_cast<uint32_t>(pieces.size()));
  for (const Bytes& piece : pieces) {
    if (piece.empty()) return {};
    out.u32(static_cast<uint32_t>(piece.size()));
  }
  for (const Bytes& piece : pieces) out.bytes(piece);
  return out.take();
}

bool unpack_pieces(std::span<const uint8_t> packed, std::span<uint8_t> out) {
  platform::ByteReader in(packed);
  const size_t count = in.u32();
  if (count != piece_count(out.size()) || in.left() / 4 < count) return false;
  std::vector<std::span<const uint8_t>> pieces(count);
  platform::ByteReader streams(packed);
  streams.skip(4 + 4 * count);
  for (auto& piece : pieces) piece = streams.bytes(in.u32());
  if (!streams.ok() || streams.left() != 0) return false;
  std::atomic<bool> sound = true;
  platform::for_rows(static_cast<int>(count), [&](int first, int last) {
    for (int i = first; i < last && sound; ++i) {
      if (!platform::unpack_bzip2_into(pieces[static_cast<size_t>(i)], piece_of(out, i))) sound = false;
    }
  });
  return sound;
}

}  // namespace morvessa
