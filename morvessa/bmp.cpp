#include <algorithm>
#include <cstring>

#include "morvessa/codecs.h"
#include "morvessa/pixels.h"
#include "platform/bytes.h"

namespace morvessa {
namespace {

constexpr size_t kFileHeader = 14;

// Capture information and calibration stand behind the rows, where other programs don't look: the block, its length and
// this tag end the file.
constexpr std::string_view kInfoTag = "zqIN";

void read_info(std::span<const uint8_t> bytes, ImageFile& file) {
  const size_t ending = 4 + kInfoTag.size();
  if (bytes.size() < ending) return;
  platform::ByteReader end(bytes.last(ending));
  const size_t length = end.u32();
  if (!std::ranges::equal(end.bytes(kInfoTag.size()), kInfoTag) || length > bytes.size() - ending) return;
  unpack_info(bytes.subspan(bytes.size() - ending - length, length), file);
}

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
  if (file.image) read_info(bytes.subspan(std::min(bytes.size(), pixels)), file);
  return file.image ? true : refuse(error, compression == 0 || compression == 3 ? kDamaged : kUnknownKind);
}

Bytes encode_bmp(const ImageFile& file, const SaveOptions&, std::string& error) {
  const PackedDib image = with_clean_padding(file.image);
  if (!image) return refuse(error, kNoMemory), Bytes();
  const DibView view = image.view();
  BitmapInfoHeader info_header;
  memcpy(&info_header, image.block().data(), sizeof info_header);
  info_header.biClrUsed = static_cast<uint32_t>(colours_to_write(view));
  const size_t table = size_t{4} * info_header.biClrUsed, before = kFileHeader + sizeof info_header + table;
  platform::ByteWriter ending;
  if (const Bytes info = pack_info(file); !info.empty()) {
    ending.bytes(info);
    ending.u32(static_cast<uint32_t>(info.size()));
    ending.text8(kInfoTag);
  }
  const size_t size = before + info_header.biSizeImage + ending.size();
  if (size > UINT32_MAX) return refuse(error, kNoMemory), Bytes();
  platform::ByteWriter header;
  header.text8("BM");
  header.u32(static_cast<uint32_t>(size));
  header.u32(0);
  header.u32(static_cast<uint32_t>(before));
  header.bytes({reinterpret_cast<const uint8_t*>(&info_header), sizeof info_header});
  header.bytes({view.table, table});
  Bytes out = header.take();
  out.reserve(size);
  out.insert(out.end(), view.rows, view.rows + info_header.biSizeImage);
  out.insert(out.end(), ending.data().begin(), ending.data().end());
  return out;
}

}  // namespace morvessa
