#include <algorithm>
#include <cmath>
#include <cstdio>

#include "morvessa/codecs.h"
#include "platform/bytes.h"

// The block `INFO` keeps what is known about a picture, in files of several formats. It consists of records: a uint16
// id, a uint16 length and that many bytes, little-endian.
namespace morvessa {
namespace {

constexpr size_t kLongestText = 4096;
constexpr uint16_t kCalibration = 19;
// Id of the record that tells how many colours a short colour table has. It is needed since TIFF and ".zqf" files
// always store a full table.
constexpr uint16_t kColours = 20;
constexpr uint16_t kCoarse = 22;
constexpr uint16_t kSize = 26;

// Calls f with the id and the member of each field. The ids are part of the files, so new fields get new ids at the
// end.
template <class Info, class F>
void each_field(Info& info, F f) {
  f(1, info.exposure_value);
  f(2, info.exposure_scale);
  f(3, info.binning);
  f(4, info.pixel_x);
  f(5, info.pixel_y);
  f(6, info.latitude);
  f(7, info.longitude);
  f(8, info.date_original);
  f(9, info.date_digitised);
  f(10, info.model);
  f(11, info.serial);
  f(12, info.copyright);
  f(13, info.observer);
  f(14, info.comment);
  f(15, info.description);
  f(16, info.temperature);
  f(17, info.object);
  f(18, info.image_type);
  f(kCoarse, info.coarse);
  f(24, info.gain);
}

// Shortens the colour table to this number of colours, unless another program has given colours to the entries after
// them.
void shorten_table(PackedDib& image, int colours) {
  const DibView view = image.view();
  if (colours < 1 || colours >= view.colours) return;
  if (std::all_of(view.table + 4 * colours, view.table + 4 * view.colours, [](uint8_t b) { return b == 0; })) {
    image.set_colours(colours);
  }
}

}  // namespace

Point32 resolution_to_write(const ImageFile& file) {
  if (file.calibration <= 0) return file.image.resolution();
  const int dots = file.calibration < INT32_MAX ? static_cast<int>(file.calibration) : 0;
  return {dots, dots};
}

std::string_view text_for_file(std::string_view text) {
  if (text.size() <= kLongestText) return text;
  size_t end = kLongestText;
  while (end > 0 && (static_cast<uint8_t>(text[end]) & 0xC0) == 0x80) --end;
  return text.substr(0, end);
}

Bytes pack_info(const ImageFile& file, Point32 size) {
  platform::ByteWriter out;
  const auto put = [&](int id, const auto& value) {
    using Value = std::decay_t<decltype(value)>;
    if (value == Value{}) return;
    out.u16(static_cast<uint16_t>(id));
    if constexpr (std::is_same_v<Value, std::string>) {
      const std::string_view text = text_for_file(value);
      out.u16(static_cast<uint16_t>(text.size()));
      out.text8(text);
    } else if constexpr (std::is_same_v<Value, float>) {
      out.u16(4);
      out.f32(value);
    } else {
      out.u16(4);
      out.i32(value);
    }
  };
  each_field(file.info, put);
  if (std::isfinite(file.calibration) && file.calibration > 0) {
    out.u16(kCalibration);
    out.u16(8);
    out.f64(file.calibration);
  }
  if (size != Point32{}) {
    out.u16(kSize);
    out.u16(8);
    out.i32(size.x);
    out.i32(size.y);
  }
  if (const DibView image = file.image.view(); image.colours < image.table_size()) put(kColours, image.colours);
  return out.take();
}

bool unpack_info(std::span<const uint8_t> block, ImageFile& file, Point32 size) {
  bool same_size = true;
  platform::ByteReader in(block);
  while (in.left() >= 4) {
    const int id = in.u16();
    const auto bytes = in.bytes(in.u16());
    if (!in.ok()) break;
    platform::ByteReader record(bytes);
    const auto take = [&](int field, auto& value) {
      using Value = std::decay_t<decltype(value)>;
      if (field != id) return;
      if constexpr (std::is_same_v<Value, std::string>) {
        value = text_for_file({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
      } else if (bytes.size() == 4) {
        if constexpr (std::is_same_v<Value, float>) {
          const float number = record.f32();
          if (std::isfinite(number)) value = number;
        } else {
          value = record.i32();
        }
      }
    };
    each_field(file.info, take);
    if (id == kCalibration && bytes.size() == 8) {
      const double calibration = record.f64();
      if (std::isfinite(calibration) && calibration > 0) file.calibration = calibration;
    }
    if (id == kSize && bytes.size() == 8) same_size = size == Point32{record.i32(), record.i32()};
    if (id == kColours && bytes.size() == 4) shorten_table(file.image, record.i32());
  }
  if (!same_size) file.calibration = file.info.coarse = 0;
  return same_size;
}

}  // namespace morvessa
