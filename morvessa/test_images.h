// Pictures and files for the tests of this folder.
#pragma once
#include <cstring>
#include <filesystem>
#include <random>
#include <string>

#include "morvessa/codecs.h"
#include "morvessa/pixels.h"

namespace morvessa {

// Random pixels, zero padding; 1, 4 and 8 bits with a colour table of their own when asked.
inline PackedDib test_image(int width, int height, int bits, bool colour_table = false) {
  std::mt19937 random(static_cast<unsigned>(width * 7919 + height * 31 + bits));
  PackedDib image = PackedDib::create(width, height, bits);
  const DibEdit edit = image.edit();
  memset(edit.rows, 0, edit.stride * static_cast<size_t>(height));
  const int used = (width * bits + 7) / 8, rest = width * bits % 8;
  for (int y = 0; y < height; ++y) {
    for (int i = 0; i < used; ++i) edit.row(y)[i] = static_cast<uint8_t>(random());
    if (rest) edit.row(y)[used - 1] &= static_cast<uint8_t>(0xFF00 >> rest);
  }
  for (int i = 0; colour_table && i < edit.colours; ++i) {
    for (int c = 0; c < 3; ++c) edit.table[4 * i + c] = static_cast<uint8_t>(random());
  }
  return image;
}

inline PackedDib test_raw(int width, int height, int bits, uint32_t fourcc) {
  std::mt19937 random(1);
  PackedDib frame = PackedDib::create_raw(width, height, bits, fourcc);
  const DibEdit edit = frame.edit();
  memset(edit.rows, 0, edit.stride * static_cast<size_t>(height));
  for (int i = 0; i < width * height; ++i) {
    const auto sample = static_cast<uint16_t>(random() >> (32 - bits));
    memcpy(edit.row(i / width) + i % width * (bits > 8 ? 2 : 1), &sample, bits > 8 ? 2 : 1);
  }
  return frame;
}

inline bool same_pixels(const PackedDib& first, const PackedDib& second) {
  const PackedDib a = with_clean_padding(first), b = with_clean_padding(second);
  const auto x = a.block(), y = b.block();
  return a && b && a.width() == b.width() && a.bits() == b.bits() && a.view().colours == b.view().colours &&
         x.size() == y.size() && memcmp(x.data() + 40, y.data() + 40, x.size() - 40) == 0;
}

inline CaptureInfo full_info() {
  CaptureInfo info;
  info.exposure_value = 25000, info.exposure_scale = 1000000, info.binning = 2;
  info.pixel_x = 3.45f, info.pixel_y = 3.5f;
  info.latitude = -33856784, info.longitude = 151215297;
  info.date_original = "2024-03-05T06:07:08", info.date_digitised = "2024-03-05T06:07:09";
  info.model = "Model 5", info.serial = "SN1", info.copyright = "\u00A9 2024", info.observer = "Observer";
  info.comment = "caf\u00E9", info.description = "Slide 7", info.temperature = "-10.5", info.object = "M 31";
  info.image_type = "Light Frame";
  return info;
}

struct TestFolder {
  TestFolder() { std::filesystem::create_directories(path); }
  ~TestFolder() { std::filesystem::remove_all(path); }
  std::string operator/(const std::string& name) const { return path / name; }
  std::filesystem::path path = std::filesystem::temp_directory_path() / ("morvessa" + std::to_string(getpid()));
};

}  // namespace morvessa
