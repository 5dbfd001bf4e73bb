#include <algorithm>

#include "morvessa/deep_samples.h"
#include "morvessa/pixels.h"
#include "morvessa/tiff_file.h"

namespace morvessa::tiff_file {
namespace {

bool is_raw(const Layout& l) {
  return l.photometric == PHOTOMETRIC_CFA || l.photometric == 34892;
}

// Many cameras keep the raw frame behind a small picture.
bool find_raw(TIFF* tiff, Layout& layout) {
  uint16_t count = 0;
  uint64_t* offsets = nullptr;
  if (is_raw(layout)) return true;
  if (TIFFGetField(tiff, TIFFTAG_SUBIFD, &count, &offsets) != 1) return false;
  const std::vector<uint64_t> directories(offsets, offsets + count);
  for (const uint64_t offset : directories) {
    Layout sub;
    if (TIFFSetSubDirectory(tiff, offset) && read_layout(tiff, sub) && is_raw(sub)) return layout = sub, true;
  }
  return false;
}

template <class Value>
std::span<const Value> values_of(TIFF* tiff, uint32_t tag) {
  uint16_t count = 0;
  Value* values = nullptr;
  if (TIFFGetField(tiff, tag, &count, &values) != 1 || !values) return {};
  return {values, count};
}

uint32_t raw_fourcc(TIFF* tiff, const Layout& l) {
  const uint16_t* cell = nullptr;
  const auto colours = values_of<uint8_t>(tiff, TIFFTAG_CFAPATTERN);
  if (TIFFGetField(tiff, TIFFTAG_CFAREPEATPATTERNDIM, &cell) != 1 || cell[0] != 2 || cell[1] != 2) return 0;
  if (l.photometric != PHOTOMETRIC_CFA || colours.size() != 4) return 0;
  std::string pattern;
  for (const uint8_t colour : colours) pattern += colour < 3 ? "RGB"[colour] : '?';
  return cfa_fourcc(pattern, l.height);
}

bool read_raw(TIFF* tiff, const Layout& l, uint32_t fourcc, PackedDib& image, std::string& error) {
  image = PackedDib::create(l.width, l.height, 8);
  if (!image) return refuse(error, kNoMemory);
  const auto whites = values_of<uint32_t>(tiff, TIFFTAG_WHITELEVEL);
  const uint32_t most = (1u << l.bits) - 1;
  const uint32_t white = whites.empty() ? most : std::clamp(whites[0], 1u, most);
  Bytes bright(size_t{most} + 1);
  for (uint32_t i = 0; i <= most; ++i) bright[i] = static_cast<uint8_t>(std::min(i * 256ull / (white + 1), 255ull));
  const DibEdit to = image.edit();
  std::vector<uint16_t> line;
  const bool whole = each_stretch(tiff, l, [&](int y, int x, int count, const uint8_t* from) {
    line.resize(static_cast<size_t>(count));
    unpack_samples(from, l.bits, line);
    std::ranges::transform(line, to.row(to.height - 1 - y) + x, [&](uint16_t sample) { return bright[sample]; });
  });
  if (!whole) return false;
  return colour_mosaic(image, fourcc) ? true : refuse(error, kNoMemory);
}

}  // namespace

bool is_dng(TIFF* tiff, const Layout& l) {
  const uint8_t* version = nullptr;
  return is_raw(l) || TIFFGetField(tiff, TIFFTAG_DNGVERSION, &version) == 1;
}

bool read_dng(TIFF* tiff, Layout l, ImageFile& file, std::string& error, const Want& want) {
  if (!find_raw(tiff, l) || l.compression != COMPRESSION_NONE || l.samples != 1 || l.bits < 8 || l.bits > 16)
    return refuse(error, "ids_file_unknownraw");
  const uint32_t fourcc = raw_fourcc(tiff, l);
  if (!want.shape) return read_raw(tiff, l, fourcc, file.image, error);
  *want.shape = {l.width, l.height, mosaic_bits(fourcc, l.width, l.height)};
  return true;
}

}  // namespace morvessa::tiff_file
