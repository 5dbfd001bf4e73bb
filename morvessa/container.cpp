#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "morvessa/bzip2_pieces.h"
#include "morvessa/codecs.h"
#include "morvessa/pixels.h"
#include "platform/bytes.h"

// The layered container ".zqf": a header of 48 bytes, then sections of tag, checksum, length and payload.
// Little-endian.
namespace morvessa {
namespace {

constexpr uint8_t kMagic[8] = {0x89, 'Z', 'Q', 'F', '\r', '\n', 0x1A, '\n'};
constexpr size_t kHeader = 48, kSectionHeader = 16;
using enum ContainerVariant;

uint32_t checksum(std::span<const uint8_t> data) {
  return static_cast<uint32_t>(crc32_z(0, data.data(), data.size()));
}

// Returns colour table and rows, which lie in memory one after the other.
std::span<const uint8_t> image_bytes(const PackedDib& image) {
  return image.block().subspan(sizeof(BitmapInfoHeader));
}

bool read_image(std::span<const uint8_t> payload, ContainerVariant variant, int width, int height, int bits,
                PackedDib& image, std::string& error, const Want& want) {
  if (variant == Jpeg) {
    ImageFile picture;
    ImageShape shape;
    if (!decode_jpeg(payload, picture, error, {&shape})) return false;
    if (shape != ImageShape{width, height, bits}) return refuse(error, kDamaged);
    if (!decode_jpeg(payload, picture, error, want)) return false;
    image = std::move(picture.image);
    return true;
  }
  // The header tells how many bytes the unpacked image has. An unpacked payload must have exactly this size; a packed
  // one has at least 41 bytes for each piece of 900000: 4 for the piece's length, and 37 that bzip2 needs.
  const uint64_t size = dib_stride(width, bits) * static_cast<uint64_t>(height) + (bits > 8 ? 0 : uint64_t{4} << bits);
  if (variant == Bitmap ? payload.size() != size : payload.size() < size / 900000 * 41) return refuse(error, kDamaged);
  image = PackedDib::create(width, height, bits);
  if (!image) return refuse(error, kNoMemory);
  const DibEdit edit = image.edit();
  const std::span<uint8_t> out{edit.table ? edit.table : edit.rows, static_cast<size_t>(size)};
  if (variant == Bitmap) {
    memcpy(out.data(), payload.data(), out.size());
  } else if (!unpack_pieces(payload, out)) {
    return refuse(error, kDamaged);
  }
  return true;
}

}  // namespace

bool decode_container(std::span<const uint8_t> bytes, ImageFile& file, std::string& error, const Want& want) {
  platform::ByteReader in(bytes);
  const auto magic = in.bytes(sizeof kMagic);
  const int version = in.u16();
  const ContainerVariant variant{in.u16()};
  const int width = in.i32(), height = in.i32(), bits = in.i32();
  const int x_resolution = in.i32(), y_resolution = in.i32();
  const uint64_t length = in.u64();
  const uint32_t sections = in.u32();
  const uint32_t sum = in.u32();
  if (!in.ok()) return refuse(error, kEndsEarly);
  if (memcmp(magic.data(), kMagic, sizeof kMagic) != 0) return refuse(error, kUnknownKind);
  if (checksum(bytes.first(kHeader - 4)) != sum) return refuse(error, kDamaged);
  if (version > 1) return refuse(error, kNewerContainer);
  if (length != bytes.size()) return refuse(error, length > bytes.size() ? kEndsEarly : kDamaged);
  if (version < 1 || variant > Jpeg || width < 1 || height < 1) return refuse(error, kDamaged);
  if (bits != 1 && bits != 4 && bits != 8 && bits != 24) return refuse(error, kDamaged);
  if (want.shape) {
    *want.shape = {width, height, bits};
    return true;
  }
  file.container = variant;
  std::span<const uint8_t> image, info, layers;
  for (uint32_t i = 0; i < sections; ++i) {
    const auto tag_bytes = in.bytes(4);
    const uint32_t section_sum = in.u32();
    const auto payload = in.bytes(in.u64());
    if (!in.ok()) return refuse(error, kDamaged);
    const std::string_view tag(reinterpret_cast<const char*>(tag_bytes.data()), 4);
    const bool sound = checksum(payload) == section_sum;
    if (tag == "IMAG") {
      if (!sound || image.data()) return refuse(error, kDamaged);
      image = payload;
    } else if (tag == "INFO") {
      if (sound)
        info = payload;
      else
        file.holds_more = true;
    } else if (tag == "LAYR") {
      if (sound)
        layers = payload;
      else
        file.layers_damaged = true;
    } else {
      file.holds_more = true;
    }
  }
  if (image.empty()) return refuse(error, kDamaged);
  if (!read_image(image, variant, width, height, bits, file.image, error, want)) return false;
  file.image.set_resolution({x_resolution, y_resolution});
  unpack_info(info, file);
  file.holds_more |= !std::ranges::equal(info, pack_info(file));
  file.layers.assign(layers.begin(), layers.end());
  return true;
}

Bytes encode_container(const ImageFile& file, const SaveOptions& options, std::string& error) {
  const PackedDib image = with_clean_padding(file.image);
  if (!image) return refuse(error, kNoMemory), Bytes();
  const DibView view = image.view();
  ContainerVariant variant = options.container;
  if (variant == Jpeg && (view.bits < 8 || (view.bits == 8 && !grey_table(view)) ||
                          std::max(view.width, view.height) > Morvessa_GetFmtInfo(kFormatJpeg)->side_limit)) {
    variant = Compressed;  // JPEG can't store colour tables or very large images
  }
  Bytes packed;
  if (variant == Jpeg) {
    ImageFile plain;
    plain.image = image;
    packed = encode_jpeg(plain, options, error);
    if (packed.empty()) return {};
  } else if (variant == Compressed) {
    packed = pack_pieces(image_bytes(image));
    if (packed.empty()) return refuse(error, kNoMemory), Bytes();
  }
  const Bytes info = pack_info(file);
  const struct {
    std::string_view tag;
    std::span<const uint8_t> payload;
  } all[] = {{"IMAG", variant == Bitmap ? image_bytes(image) : packed}, {"INFO", info}, {"LAYR", file.layers}};
  uint64_t length = kHeader;
  uint32_t sections = 0;
  for (const auto& section : all) {
    if (section.payload.empty()) continue;
    length += kSectionHeader + section.payload.size();
    ++sections;
  }

  platform::ByteWriter out;
  out.bytes(kMagic);
  out.u16(1);
  out.u16(static_cast<uint16_t>(variant));
  out.i32(view.width);
  out.i32(view.height);
  out.i32(view.bits);
  const Point32 resolution = resolution_to_write(file);
  out.i32(resolution.x);
  out.i32(resolution.y);
  out.u64(length);
  out.u32(sections);
  out.u32(checksum(out.data()));
  for (const auto& section : all) {
    if (section.payload.empty()) continue;
    out.text8(section.tag);
    out.u32(checksum(section.payload));
    out.u64(section.payload.size());
    out.bytes(section.payload);
  }
  return out.take();
}

}  // namespace morvessa
