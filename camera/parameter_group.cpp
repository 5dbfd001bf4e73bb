#include "camera/parameter_group_file.h"

#include <zlib.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "platform/bytes.h"
#include "platform/text.h"

namespace {

constexpr size_t kTag = 16, kProduct = 64, kHeader = kTag + kProduct, kCrc = 4;

struct Move {
  uint16_t from, to, size;
};
struct Form {
  std::array<uint8_t, kTag> tag;
  uint16_t size;
  // The ranges of bytes that are copied from a stored record into a PgtRecord. All its other bytes become 0.
  std::array<Move, 5> moves;
};
constexpr Form kForms[] = {
    {{0xC5, 0xF5, 0x7D, 0x7B, 0xF3, 0xD0, 0x55, 0x4E, 0xBB, 0x74, 0xB8, 0xAD, 0x97, 0xEE, 0xB2, 0x88},
     416,
     {{{0, 0, 416}}}},
    {{0x5E, 0x00, 0xDF, 0x46, 0x10, 0x5A, 0x6D, 0x49, 0xA8, 0xDB, 0x3D, 0x6E, 0xDC, 0x00, 0x74, 0x2D},
     376,
     {{{0, 0, 368}, {368, 392, 3}}}},
    {{0x6A, 0xFC, 0x10, 0xB5, 0x35, 0xD2, 0xE2, 0x45, 0x85, 0xE4, 0xE5, 0xE5, 0xEB, 0x39, 0x7F, 0x15},
     384,
     {{{0, 0, 376}, {376, 392, 3}}}},
    {{0x26, 0x26, 0xEA, 0xF3, 0xA5, 0x2C, 0x00, 0x41, 0x88, 0xB4, 0x05, 0x33, 0x9A, 0xCA, 0x7D, 0x57},
     392,
     {{{0, 0, 376}, {376, 392, 5}, {384, 400, 4}}}},
    {{0x31, 0xFF, 0xA4, 0xDA, 0x3F, 0xF6, 0xD8, 0x4B, 0x80, 0x3F, 0x0A, 0xDD, 0xB3, 0x09, 0x14, 0x16},
     400,
     {{{0, 0, 376}, {376, 392, 5}, {384, 400, 12}}}},
    {{0x03, 0x86, 0xA7, 0x33, 0x01, 0x4F, 0x53, 0x47, 0x8C, 0xFF, 0x79, 0x82, 0xB7, 0x93, 0xB1, 0xAF},
     400,
     {{{0, 0, 376}, {376, 392, 5}, {382, 398, 2}, {384, 400, 12}}}},
};

uint32_t checksum(std::span<const uint8_t> data) {
  return static_cast<uint32_t>(crc32(0, data.data(), static_cast<uInt>(data.size())));
}

}  // namespace

PgtRecord pgt_no_record() {
  return std::bit_cast<PgtRecord>(std::array<uint8_t, sizeof(PgtRecord)>{});
}

std::u16string_view pgt_name(const PgtRecord& record) {
  return platform::until_zero({record.name, std::size(record.name)});
}

void pgt_set_name(PgtRecord& record, std::u16string_view name) {
  std::ranges::fill(record.name, u'\0');
  name.substr(0, kPgtNameUnits).copy(record.name, kPgtNameUnits);
}

std::vector<uint8_t> pgt_build_blob(std::span<const PgtRecord> records, std::u16string_view product) {
  platform::ByteWriter blob;
  blob.bytes(kForms[0].tag);
  blob.text16(product.substr(0, kPgtProductUnits), kProduct / 2);
  blob.bytes({reinterpret_cast<const uint8_t*>(records.data()), records.size_bytes()});
  blob.u32(checksum(blob.data()));
  return blob.take();
}

int pgt_parse_blob(std::span<const uint8_t> blob, std::u16string_view product, std::vector<PgtRecord>& out) {
  if (blob.size() < kHeader + kCrc) return kPgtFormat;
  const Form* form =
      std::ranges::find_if(kForms, [&](const Form& l) { return std::equal(l.tag.begin(), l.tag.end(), blob.begin()); });
  if (form == std::end(kForms)) return kPgtFormat;

  platform::ByteReader in(blob);
  in.skip(kTag);
  const std::u16string stored = in.text16(kProduct / 2);
  if (platform::until_zero(stored) != product.substr(0, kPgtProductUnits)) return kPgtProduct;
  if (in.left() % form->size != kCrc) return kPgtFormat;
  const std::span<const uint8_t> covered = blob.first(blob.size() - kCrc);
  if (platform::ByteReader(blob.last(kCrc)).u32() != checksum(covered)) return kPgtFormat;

  std::vector<PgtRecord> records;
  while (in.left() > kCrc) {
    const std::span<const uint8_t> old = in.bytes(form->size);
    std::array<uint8_t, sizeof(PgtRecord)> bytes{};
    for (const Move& m : form->moves) std::copy_n(old.begin() + m.from, m.size, bytes.begin() + m.to);
    records.push_back(std::bit_cast<PgtRecord>(bytes));
    records.back().name[kPgtNameUnits] = 0;
  }
  out = std::move(records);
  return 0;
}
