#include <algorithm>
#include <cstring>

#include "morvessa/exif.h"
#include "morvessa/pixels.h"
#include "morvessa/tiff_file.h"

namespace morvessa {

using namespace tiff_file;

namespace {

// The library's directory stands last in the file. It comes again with everything that goes along with the picture.
bool add_tags(const ImageFile& file, Bytes& out) {
  const KeptData& kept = kept_of(file);
  const bool big_endian = kept.main.big_endian();
  platform::ByteReader header(out, big_endian);
  header.skip(4);
  const uint32_t at = header.u32();
  TagDirectory main(big_endian);
  bool whole = true;
  for (const TagValue& v : read_tags(out, at, big_endian, whole)) main.value(v);
  if (!whole) return false;
  const Bytes info = pack_info(file);
  if (!info.empty()) main.bytes(kInfoTag, info);
  if (!file.layers.empty()) main.bytes(kLayersTag, file.layers);
  if (profile_fits(kept.profile, grey_table(file.image.view()))) main.undefined(kProfileTag, kept.profile);
  main.values_of(kept.main);
  const ExifParts exif = exif_parts(file.info, kept, at);
  describe(main, file.info, exif);

  platform::ByteWriter end(big_endian);
  end.bytes(exif.bytes);
  const uint64_t directory = at + end.size();
  if (directory + main.size() > UINT32_MAX) return false;
  main.write(end, static_cast<uint32_t>(directory));
  out.resize(at);
  out.insert(out.end(), end.data().begin(), end.data().end());
  platform::ByteWriter place(big_endian);
  place.u32(static_cast<uint32_t>(directory));
  std::ranges::copy(place.data(), out.begin() + 4);
  return true;
}

}  // namespace

Bytes encode_tiff(const ImageFile& file, const SaveOptions&, std::string& error) {
  const DibView from = file.image.view();
  const bool grey = grey_table(from);
  Memory memory;
  memory.writes = true;
  Tiff writer(memory, kept_of(file).main.big_endian() ? "wb" : "wl");
  TIFF* tiff = writer.handle;
  const auto fail = [&] {
    writer.close();
    refuse_logged(error, kNoMemory, memory.error);
    return Bytes();
  };
  if (!tiff) return fail();

  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, from.width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, from.height);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, std::min(from.bits, 8));
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, from.bits == 24 ? 3 : 1);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  TIFFSetField(tiff, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  if (from.bits == 24 || (from.bits == 8 && grey)) TIFFSetField(tiff, TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL);
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC,
               from.bits == 24 ? PHOTOMETRIC_RGB
               : grey          ? PHOTOMETRIC_MINISBLACK
                               : PHOTOMETRIC_PALETTE);
  if (from.table && !grey) {
    std::vector<uint16_t> table[3];
    for (int i = 0; i < from.table_size(); ++i) {
      for (int c = 0; c < 3; ++c) table[c].push_back(static_cast<uint16_t>(from.table[4 * i + 2 - c] * 257));
    }
    TIFFSetField(tiff, TIFFTAG_COLORMAP, table[0].data(), table[1].data(), table[2].data());
  }
  const Point32 resolution = file.image.resolution();
  if (resolution.x > 0 && resolution.y > 0) {
    TIFFSetField(tiff, TIFFTAG_RESOLUTIONUNIT, RESUNIT_CENTIMETER);
    TIFFSetField(tiff, TIFFTAG_XRESOLUTION, resolution.x / 100.0);
    TIFFSetField(tiff, TIFFTAG_YRESOLUTION, resolution.y / 100.0);
  }
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, TIFFDefaultStripSize(tiff, 0));

  Bytes line(from.stride);  // the library changes the row that it is given
  for (int y = 0; y < from.height; ++y) {
    const uint8_t* row = from.row(from.height - 1 - y);
    if (from.bits == 24)
      swap_row(row, line.data(), from.width);
    else
      memcpy(line.data(), row, from.stride);
    if (TIFFWriteScanline(tiff, line.data(), static_cast<uint32_t>(y), 0) != 1) return fail();
  }
  if (!TIFFFlush(tiff)) return fail();
  writer.close();
  if (!memory.error.empty() || !add_tags(file, memory.out)) return fail();
  return std::move(memory.out);
}

}  // namespace morvessa
