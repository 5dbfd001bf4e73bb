#include "morvessa/exif_writer.h"

#include <algorithm>
#include <cstdlib>

#include "platform/text.h"

namespace morvessa {
namespace {

// "2024-03-05T06:07:08" as EXIF has it.
std::string exif_date(const std::string& date) {
  if (date.size() != 19) return {};
  std::string text = date;
  text[4] = text[7] = ':';
  text[10] = ' ';
  return text;
}

void add_position(TagDirectory& gps, uint16_t tag, int32_t microdegrees, const char* positive, const char* negative) {
  const auto size = static_cast<uint32_t>(std::abs(int64_t{microdegrees}));
  const uint32_t minutes = size % 1000000 * 60;
  gps.text(tag, microdegrees < 0 ? negative : positive);
  gps.ratios(static_cast<uint16_t>(tag + 1),
             {{size / 1000000, 1}, {minutes / 1000000, 1}, {minutes % 1000000 * 60, 1000000}});
}

}  // namespace

void TagDirectory::add(uint16_t tag, uint16_t type, size_t count, std::span<const uint8_t> data) {
  const auto place = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& e) { return e.tag > tag; });
  entries_.insert(place, {tag, type, static_cast<uint32_t>(count), Bytes(data.begin(), data.end())});
}

void TagDirectory::text(uint16_t tag, std::string_view value) {
  if (value.empty()) return;
  const std::string ended(text_for_file(value));
  add(tag, 2, ended.size() + 1, {reinterpret_cast<const uint8_t*>(ended.c_str()), ended.size() + 1});
}

void TagDirectory::shorts(uint16_t tag, std::initializer_list<uint16_t> values) {
  platform::ByteWriter data;
  for (const uint16_t v : values) data.u16(v);
  add(tag, 3, values.size(), data.data());
}

void TagDirectory::longs(uint16_t tag, std::initializer_list<uint32_t> values) {
  platform::ByteWriter data;
  for (const uint32_t v : values) data.u32(v);
  add(tag, 4, values.size(), data.data());
}

void TagDirectory::ratios(uint16_t tag, std::initializer_list<Ratio> values) {
  platform::ByteWriter data;
  for (const Ratio& v : values) data.u32(v.first), data.u32(v.second);
  add(tag, 5, values.size(), data.data());
}

void TagDirectory::signed_ratios(uint16_t tag, std::initializer_list<SignedRatio> values) {
  platform::ByteWriter data;
  for (const SignedRatio& v : values) data.i32(v.first), data.i32(v.second);
  add(tag, 10, values.size(), data.data());
}

uint32_t TagDirectory::size() const {
  size_t size = 2 + 12 * entries_.size() + 4;
  for (const Entry& e : entries_) {
    if (e.data.size() > 4) size += (e.data.size() + 1) & ~size_t{1};
  }
  return static_cast<uint32_t>(size);
}

void TagDirectory::write(platform::ByteWriter& out, uint32_t at) const {
  out.u16(static_cast<uint16_t>(entries_.size()));
  auto behind = static_cast<uint32_t>(at + 2 + 12 * entries_.size() + 4);
  for (const Entry& e : entries_) {
    out.u16(e.tag);
    out.u16(e.type);
    out.u32(e.count);
    if (e.data.size() > 4) {
      out.u32(behind);
      behind += static_cast<uint32_t>((e.data.size() + 1) & ~size_t{1});
    } else {
      out.bytes(e.data);
      out.zeros(4 - e.data.size());
    }
  }
  out.u32(0);  // no further directory
  for (const Entry& e : entries_) {
    if (e.data.size() > 4) {
      out.bytes(e.data);
      out.zeros(e.data.size() & 1);
    }
  }
}

void describe(TagDirectory& main, const CaptureInfo& info) {
  main.text(270, info.description);
  main.text(272, info.model);
  main.text(315, info.observer);
  main.text(33432, info.copyright);
}

ExifParts exif_parts(const CaptureInfo& info, uint32_t at) {
  TagDirectory exif, gps;
  if (info.exposure_value > 0 && info.exposure_scale > 0) {
    exif.ratios(33434, {{static_cast<uint32_t>(info.exposure_value), static_cast<uint32_t>(info.exposure_scale)}});
  }
  exif.text(36867, exif_date(info.date_original));
  exif.text(36868, exif_date(info.date_digitised));
  exif.text(42033, info.serial);
  if (!info.comment.empty()) {  // eight bytes name the character set
    platform::ByteWriter comment;
    const std::string_view said = text_for_file(info.comment);
    if (std::all_of(said.begin(), said.end(), [](char c) { return static_cast<uint8_t>(c) < 128; })) {
      comment.text8({"ASCII\0\0\0", 8});
      comment.text8(said);
    } else {
      const std::u16string text = platform::to_utf16(said);
      comment.text8({"UNICODE\0", 8});
      comment.text16(text, text.size());
    }
    exif.undefined(37510, comment.data());
  }
  if (!exif.empty()) exif.undefined(36864, platform::as_bytes("0230"));
  if (info.latitude != 0 || info.longitude != 0) {
    gps.bytes(0, std::to_array<uint8_t>({2, 3, 0, 0}));
    add_position(gps, 1, info.latitude, "N", "S");
    add_position(gps, 3, info.longitude, "E", "W");
  }

  ExifParts parts;
  platform::ByteWriter out;
  if (!exif.empty()) {
    parts.exif = at;
    exif.write(out, at);
  }
  if (!gps.empty()) {
    parts.gps = static_cast<uint32_t>(at + out.size());
    gps.write(out, parts.gps);
  }
  parts.bytes = out.take();
  return parts;
}

Bytes exif_block(const CaptureInfo& info) {
  constexpr uint32_t kHeader = 8;
  const ExifParts parts = exif_parts(info, kHeader);
  TagDirectory main;
  describe(main, info);
  if (parts.exif) main.longs(34665, {parts.exif});
  if (parts.gps) main.longs(34853, {parts.gps});
  if (main.empty()) return {};
  const auto at = static_cast<uint32_t>(kHeader + parts.bytes.size());
  platform::ByteWriter out;
  out.text8({"II*\0", 4});
  out.u32(at);
  out.bytes(parts.bytes);
  main.write(out, at);
  return out.take();
}

}  // namespace morvessa
