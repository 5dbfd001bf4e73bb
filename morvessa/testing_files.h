// Pictures and files for the tests of this folder.
#pragma once
#include <tiffio.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>
#include <random>
#include <string>

#include "morvessa/codecs.h"
#include "morvessa/pixels.h"
#include "platform/bytes.h"
#include "platform/file.h"

namespace morvessa {

// Returns a picture with random pixels and zeros in the padding. Pictures of 1, 4 and 8 bits get a colour table of
// their own if `colour_table` is set.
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
  info.image_type = "Light Frame", info.gain = 120;
  return info;
}

struct TestFolder {
  TestFolder() { std::filesystem::create_directories(path); }
  ~TestFolder() { std::filesystem::remove_all(path); }
  std::string operator/(const std::string& name) const { return path / name; }
  std::filesystem::path path = std::filesystem::temp_directory_path() / ("morvessa" + std::to_string(getpid()));
};

// Returns a TIFF file with one grey row on each page. `most` is the largest sample that the file declares, or 0 if it
// declares none.
inline Bytes test_tiff(Bytes row, int width, int bits, int format = SAMPLEFORMAT_UINT, int most = 0, int pages = 1) {
  const TestFolder folder;
  TIFF* tiff = TIFFOpen((folder / "row.tif").c_str(), "w");
  for (int page = 0; page < pages; ++page) {
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, 1);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, bits);
    TIFFSetField(tiff, TIFFTAG_SAMPLEFORMAT, format);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
    if (most) TIFFSetField(tiff, TIFFTAG_MAXSAMPLEVALUE, most);
    TIFFWriteScanline(tiff, row.data(), 0, 0);
    TIFFWriteDirectory(tiff);
  }
  TIFFClose(tiff);
  return *platform::read_file(folder / "row.tif");
}

// test_exif() returns an EXIF block as cameras write it. The block belongs to a picture that must be turned to the
// right, names the camera "X", and has a maker's note of eight bytes at kNoteAt.
constexpr size_t kNoteAt = 60;
inline Bytes test_exif() {
  platform::ByteWriter out(true);
  out.text8({"MM\0*", 4});
  out.u32(8);
  out.u16(3);
  for (const auto& [tag, type, count, value] :
       {std::array{272u, 2u, 2u, uint32_t{'X'} << 24}, {274u, 3u, 1u, 6u << 16}, {34665u, 4u, 1u, 70u}}) {
    out.u16(static_cast<uint16_t>(tag));
    out.u16(static_cast<uint16_t>(type));
    out.u32(count);
    out.u32(value);
  }
  out.u32(0);
  out.zeros(kNoteAt - out.size());
  out.text8("the note..");
  out.u16(1);
  out.u16(37500);
  out.u16(7);
  out.u32(8);
  out.u32(kNoteAt);
  out.u32(0);
  return out.take();
}

// These functions return the file with a further marker or chunk at its beginning.
inline Bytes with_marker(Bytes jpeg, uint8_t marker, std::string_view name, const Bytes& data) {
  platform::ByteWriter out(true);
  out.u8(0xFF);
  out.u8(marker);
  out.u16(static_cast<uint16_t>(2 + name.size() + data.size()));
  out.text8(name);
  out.bytes(data);
  jpeg.insert(jpeg.begin() + 2, out.data().begin(), out.data().end());
  return jpeg;
}
inline Bytes with_chunk(Bytes png, std::string_view name, const Bytes& data) {
  platform::ByteWriter out(true);
  out.u32(static_cast<uint32_t>(data.size()));
  out.text8(name);
  out.bytes(data);
  out.u32(static_cast<uint32_t>(crc32_z(0, out.data().data() + 4, out.size() - 4)));
  png.insert(png.begin() + 33, out.data().begin(), out.data().end());
  return png;
}
// Returns a colour profile for RGB pictures.
inline Bytes test_profile() {
  Bytes profile(200, 'p');
  std::ranges::copy(std::string_view("RGB "), profile.begin() + 16);
  return profile;
}
inline Bytes packed_profile() {
  const Bytes profile = test_profile();
  Bytes chunk(300);
  uLongf size = chunk.size() - 3;
  chunk[0] = 'n';
  compress(&chunk[3], &size, profile.data(), profile.size());
  chunk.resize(3 + size);
  return chunk;
}

// Returns a BMP file of 4 x 2 pixels, with a header of 12 or 40 bytes and a colour table with the greys 0, 100 and 200.
inline Bytes test_bmp(int header, int bits, int compression, const Bytes& rows) {
  platform::ByteWriter out;
  out.text8("BM");
  out.zeros(12);
  out.i32(header);
  for (const int16_t side : std::array<int16_t, 2>{4, 2}) header == 12 ? out.i16(side) : out.i32(side);
  out.u16(1);
  out.u16(static_cast<uint16_t>(bits));
  for (const int value : {compression, 0, 0, 0, 3, 0}) {
    if (header == 40) out.i32(value);
  }
  for (const int grey : {0, 100, 200}) out.bytes(Bytes(header == 12 ? 3 : 4, static_cast<uint8_t>(grey)));
  out.put_u32(10, static_cast<uint32_t>(out.size()));
  out.bytes(rows);
  return out.take();
}

}  // namespace morvessa
