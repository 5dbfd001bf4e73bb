#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>

#include "morvessa/codecs.h"
#include "platform/bytes.h"
#include "platform/math.h"

// The block `INFO`: records of uint16 id, uint16 length and that many bytes, little-endian.
namespace morvessa {
namespace {

constexpr size_t kLongestText = 4096;
constexpr uint16_t kCalibration = 19;
constexpr uint16_t kColours = 20;  // of a short colour table, which TIFF and the container store whole
constexpr uint16_t kLevels = 21;   // what black and white stand for
constexpr uint16_t kCoarse = 22;
constexpr uint16_t kRawColours = 23;
constexpr uint16_t kSize = 26;
constexpr std::string_view kColoursMark = "RGB";

// The ids are part of the files: new fields go behind the last.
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
  f(25, info.grey);
  f(27, info.toned);
}

// Not when another program has given the other entries colours meanwhile.
void shorten_table(PackedDib& image, int colours) {
  const DibView view = image.view();
  if (colours < 1 || colours >= view.colours) return;
  if (std::all_of(view.table + 4 * colours, view.table + 4 * view.colours, [](uint8_t b) { return b == 0; })) {
    image.set_colours(colours);
  }
}

}  // namespace

// The curve, then parts of 1024 in hexadecimal: red and blue against green, and two of each row of the matrix, since a
// grey stays as it is.
std::string colours_text(const RawColours& c) {
  if (!c.known()) return {};
  std::string text(kColoursMark);
  text += "0123456789ABCDEF"[c.curve & 15];
  const float* m = c.matrix;
  for (const float value : {c.gain[0] / c.gain[1], c.gain[2] / c.gain[1], m[0], m[1], m[3], m[4], m[6], m[7]}) {
    char digits[5];
    snprintf(digits, sizeof digits, "%04X", round_int(std::clamp(value, -31.0f, 31.0f) * 1024) & 0xFFFF);
    text += digits;
  }
  return text;
}

RawColours colours_in(std::string_view text) {
  std::array<float, 8> v{};
  uint8_t curve = 0;
  if (text.size() != kColoursMark.size() + 1 + 4 * v.size() || !text.starts_with(kColoursMark)) return {};
  const char* const mark_end = &text[kColoursMark.size()];
  if (std::from_chars(mark_end, mark_end + 1, curve, 16).ptr == mark_end) return {};
  for (size_t i = 0; i < v.size(); ++i) {
    const char* at = &text[kColoursMark.size() + 1 + 4 * i];
    uint16_t parts = 0;
    if (std::from_chars(at, at + 4, parts, 16).ptr != at + 4) return {};
    v[i] = static_cast<float>(static_cast<int16_t>(parts)) / 1024;
  }
  if (v[0] <= 0 || v[1] <= 0) return {};
  return {{.gain = {v[0], 1, v[1]},
           .matrix = {v[2], v[3], 1 - v[2] - v[3], v[4], v[5], 1 - v[4] - v[5], v[6], v[7], 1 - v[6] - v[7]},
           .curve = curve}};
}

std::string_view text_for_file(std::string_view text) {
  if (text.size() <= kLongestText) return text;
  size_t end = kLongestText;
  while (end > 0 && (static_cast<uint8_t>(text[end]) & 0xC0) == 0x80) --end;
  return text.substr(0, end);
}

Bytes pack_info(const ImageFile& file, bool deep, Point32 size) {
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
  if (file.image.raw()) put(kRawColours, colours_text(file.info.colours));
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
  if (const LevelScale scale = file.image.level_scale(); scale && (deep || !has_plain_levels(file.image))) {
    out.u16(kLevels);
    out.u16(16);
    out.f64(scale.black);
    out.f64(scale.white);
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
    if (id == kRawColours) file.info.colours = colours_in({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    if (id == kCalibration && bytes.size() == 8) {
      const double calibration = record.f64();
      if (std::isfinite(calibration) && calibration > 0) file.calibration = calibration;
    }
    if (id == kSize && bytes.size() == 8) same_size = size == Point32{record.i32(), record.i32()};
    if (id == kLevels && bytes.size() == 16) {
      const double black = record.f64(), white = record.f64();
      // Deeper samples speak for themselves, unless those of a FITS file were spread over all 16 bits.
      if ((file.image.low_bits() || !file.image.level_scale()) && std::isfinite(black) && std::isfinite(white))
        file.image.set_level_scale({black, white});
    }
    if (id == kColours && bytes.size() == 4) shorten_table(file.image, record.i32());
  }
  if (!same_size) file.calibration = file.info.coarse = 0;
  return same_size;
}

}  // namespace morvessa
