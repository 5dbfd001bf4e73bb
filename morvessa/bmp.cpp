#include "morvessa/codecs.h"
#include "morvessa/pixels.h"
#include "platform/bytes.h"

namespace morvessa {
namespace {

constexpr size_t kFileHeader = 14;

}  // namespace

bool decode_bmp(std::span<const uint8_t> bytes, ImageFile& file, std::string& error, const Want& want) {
  platform::ByteReader in(bytes);
  in.skip(10);
  const size_t pixels = in.u32();
  const size_t header = in.u32();
  const int width = in.i32(), height = in.i32();
  in.skip(2);
  const int bits = in.u16();
  const uint32_t compression = in.u32();
  in.skip(12);
  const size_t colours = in.u32();
  if (!in.ok()) return refuse(error, kEndsEarly);
  if (header < 40 || header > 1024) return refuse(error, kUnknownKind);
  if (want.shape) {
    *want.shape = {width, height == INT32_MIN ? 0 : std::abs(height), bits > 8 ? 24 : bits};
    return width > 0 && want.shape->height > 0;
  }

  // Header, table and rows as one block. Usually the file has them so; some writers leave a gap before the rows, or a
  // shorter table than they tell.
  size_t table = 0;
  if (bits <= 8) table = 4 * std::min<size_t>(colours ? colours : size_t{1} << bits, 256);
  const size_t before = kFileHeader + header + (compression == 3 && header == 40 ? 12 : 0);
  auto block = bytes.subspan(kFileHeader);
  Bytes joined;
  if (pixels != before + table && pixels >= before && pixels < bytes.size()) {
    table = std::min(table, (pixels - before) / 4 * 4);
    joined.assign(bytes.begin() + kFileHeader, bytes.begin() + static_cast<ptrdiff_t>(before + table));
    for (size_t i = 0; i < 4 && bits <= 8; ++i) joined[32 + i] = static_cast<uint8_t>(table / 4 >> 8 * i);
    joined.insert(joined.end(), bytes.begin() + static_cast<ptrdiff_t>(pixels), bytes.end());
    block = joined;
  }
  file.image = PackedDib::import(block);
  return file.image ? true : refuse(error, compression == 0 || compression == 3 ? kDamaged : kUnknownKind);
}

Bytes encode_bmp(const ImageFile& file, const SaveOptions&, std::string& error) {
  const PackedDib image = with_clean_padding(file.image);
  const auto block = image.block();
  if (block.empty() || block.size() > UINT32_MAX - kFileHeader) return refuse(error, kNoMemory), Bytes();
  platform::ByteWriter header;
  header.text8("BM");
  header.u32(static_cast<uint32_t>(kFileHeader + block.size()));
  header.u32(0);
  header.u32(
      static_cast<uint32_t>(kFileHeader + sizeof(BitmapInfoHeader) + 4 * static_cast<size_t>(image.view().colours)));
  Bytes out;
  out.reserve(kFileHeader + block.size());
  out = header.take();
  out.insert(out.end(), block.begin(), block.end());
  return out;
}

}  // namespace morvessa
