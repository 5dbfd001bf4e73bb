#include <algorithm>
#include <cstring>

#include "morvessa/exif_writer.h"
#include "morvessa/pixels.h"
#include "morvessa/tiff_file.h"

namespace morvessa {

using namespace tiff_file;

Bytes encode_tiff(const ImageFile& file, const SaveOptions&, std::string& error) {
  const DibView from = file.image.view();
  const bool grey = grey_table(from);
  Memory memory;
  memory.writes = true;
  Tiff writer(memory, "wl");
  TIFF* tiff = writer.handle;
  const auto fail = [&] {
    writer.close();
    refuse_logged(error, kNoMemory, memory.error);
    return Bytes();
  };
  if (!tiff) return fail();
  const TIFFFieldInfo own_tags[] = {
      {kInfoTag, TIFF_VARIABLE2, TIFF_VARIABLE2, TIFF_BYTE, FIELD_CUSTOM, 1, 1, const_cast<char*>("CaptureInfo")},
      {kLayersTag, TIFF_VARIABLE2, TIFF_VARIABLE2, TIFF_BYTE, FIELD_CUSTOM, 1, 1, const_cast<char*>("Layers")}};
  if (TIFFMergeFieldInfo(tiff, own_tags, 2) != 0) return fail();

  // The library appends whatever it writes, so directories of our own can stand behind its header.
  const ExifParts exif = exif_parts(file.info, static_cast<uint32_t>(memory.out.size()));
  memory.out.insert(memory.out.end(), exif.bytes.begin(), exif.bytes.end());
  if (exif.exif) TIFFSetField(tiff, TIFFTAG_EXIFIFD, uint64_t{exif.exif});
  if (exif.gps) TIFFSetField(tiff, TIFFTAG_GPSIFD, uint64_t{exif.gps});
  const std::pair<uint32_t, const std::string&> texts[] = {{TIFFTAG_IMAGEDESCRIPTION, file.info.description},
                                                           {TIFFTAG_MODEL, file.info.model},
                                                           {TIFFTAG_ARTIST, file.info.observer},
                                                           {TIFFTAG_COPYRIGHT, file.info.copyright}};
  for (const auto& [tag, text] : texts) {
    if (!text.empty()) TIFFSetField(tiff, tag, std::string(text_for_file(text)).c_str());
  }
  const Bytes info = pack_info(file);
  if (!info.empty()) TIFFSetField(tiff, kInfoTag, static_cast<uint32_t>(info.size()), info.data());
  if (!file.layers.empty())
    TIFFSetField(tiff, kLayersTag, static_cast<uint32_t>(file.layers.size()), file.layers.data());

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
  if (!memory.error.empty()) return fail();
  return std::move(memory.out);
}

}  // namespace morvessa
