#include <algorithm>
#include <array>
#include <cmath>

#include "morvessa/codecs.h"
#include "morvessa/pixels.h"
#include "morvessa/samples.h"
#include "morvessa/tiff_file.h"

namespace morvessa::tiff_file {
namespace {

bool is_raw(const SampleForm& l) {
  return l.photometric == PHOTOMETRIC_CFA || l.photometric == 34892;
}

// Finds the raw frame, which many cameras keep after a small picture.
bool find_raw(TIFF* tiff, SampleForm& layout) {
  uint16_t count = 0;
  uint64_t* offsets = nullptr;
  if (is_raw(layout)) return true;
  if (TIFFGetField(tiff, TIFFTAG_SUBIFD, &count, &offsets) != 1) return false;
  const std::vector<uint64_t> directories(offsets, offsets + count);
  for (const uint64_t offset : directories) {
    SampleForm sub;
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

// Returns the colour filter pattern of a raw image, such as "RGGB": the colours of its top-left 2 x 2 samples, row by
// row. Returns an empty text if the pattern has another size.
std::string raw_pattern(TIFF* tiff, const SampleForm& l) {
  const uint16_t* cell = nullptr;
  const auto colours = values_of<uint8_t>(tiff, TIFFTAG_CFAPATTERN);
  if (TIFFGetField(tiff, TIFFTAG_CFAREPEATPATTERNDIM, &cell) != 1 || cell[0] != 2 || cell[1] != 2) return {};
  if (l.photometric != PHOTOMETRIC_CFA || colours.size() != 4) return {};
  std::string pattern;
  for (const uint8_t colour : colours) pattern += colour < 3 ? "RGB"[colour] : '?';
  return pattern;
}

// Returns the factors for red, green and blue that make grey neutral. The strongest colour has the factor 1.
std::array<float, 3> gains_of(TIFF* tiff) {
  std::array<float, 3> gains{1, 1, 1};
  const auto neutral = values_of<float>(tiff, TIFFTAG_ASSHOTNEUTRAL);
  if (neutral.size() == 3 && std::ranges::all_of(neutral, [](float seen) { return seen > 1e-3f && seen < 1e3f; })) {
    for (size_t c = 0; c < 3; ++c) gains[c] = std::ranges::max(neutral) / neutral[c];
  }
  return gains;
}

// Reads the raw frame. `gains` is the result of gains_of, and is used only for a frame with a mosaic. A frame without
// one becomes a grey picture with 24 bits, since the live picture of a monochrome camera has 24 bits, too.
bool read_raw(TIFF* tiff, const SampleForm& l, const std::string& pattern, const std::array<float, 3>& gains,
              PackedDib& image, std::string& error) {
  image = l.photometric == PHOTOMETRIC_CFA ? sample_frame(cfa_fourcc(pattern, l.height), l.width, l.height, l.bits)
                                           : PackedDib::create(l.width, l.height, 24);
  if (!image) return refuse(error, kNoMemory);
  const auto whites = values_of<uint32_t>(tiff, TIFFTAG_WHITELEVEL);
  const auto blacks = values_of<float>(tiff, TIFFTAG_BLACKLEVEL);
  const uint32_t most = (1u << l.bits) - 1;
  const uint32_t white = whites.empty() ? most : std::clamp(whites[0], 1u, most);
  const float black = !blacks.empty() && blacks[0] > 0 && blacks[0] < static_cast<float>(white) ? blacks[0] : 0;
  std::array<float, 4> cell{1, 1, 1, 1};
  for (size_t i = 0; i < pattern.size(); ++i)
    cell[i] = gains[std::min<size_t>(std::string_view("RGB").find(pattern[i]), 2)];
  const DibEdit to = image.edit();
  std::vector<float> line;
  const bool whole = each_stretch(tiff, l, [&](int y, int x, int count, const uint8_t* from) {
    line.resize(static_cast<size_t>(count));
    read_samples(from, {.bits = l.bits}, line);
    uint8_t* row = to.row(to.height - 1 - y);
    const SampleRange range{black, static_cast<double>(white)};
    for (int i = 0; i < count; ++i, ++x)
      put_sample(to, row, x, range.light(black + (line[size_t(i)] - black) * cell[size_t(2 * (y & 1) + (x & 1))]));
  });
  return whole && (develop(image) || refuse(error, kNoMemory));
}

}  // namespace

bool is_dng(TIFF* tiff, const SampleForm& l) {
  const uint8_t* version = nullptr;
  if (is_raw(l) || TIFFGetField(tiff, TIFFTAG_DNGVERSION, &version) != 1) return is_raw(l);
  // Other programs keep the DNG version in pictures that they make from a raw frame. So a file counts as DNG only if it
  // has a raw frame, too.
  const uint64_t here = TIFFCurrentDirOffset(tiff);
  SampleForm found = l;
  const bool raw = find_raw(tiff, found);
  return TIFFSetSubDirectory(tiff, here) && raw;
}

bool read_dng(TIFF* tiff, SampleForm l, ImageFile& file, std::string& error, const Want& want) {
  // The gains must be read before the library goes to another directory of the file.
  const std::array<float, 3> gains = gains_of(tiff);
  const int orientation = l.orientation;
  if (!find_raw(tiff, l) || l.compression != COMPRESSION_NONE || l.samples != 1 || l.bits < 8 || l.bits > 16)
    return refuse(error, "ids_file_unknownraw");
  const std::string pattern = raw_pattern(tiff, l);
  if (!want.shape) {
    return read_raw(tiff, l, pattern, gains, file.image, error) &&
           (set_upright(file.image, orientation) || refuse(error, kNoMemory));
  }
  const uint32_t fourcc = cfa_fourcc(pattern, l.height);
  *want.shape = {l.width, l.height, l.photometric == PHOTOMETRIC_CFA ? mosaic_bits(fourcc, l.width, l.height) : 24};
  if (on_its_side(orientation)) std::swap(want.shape->width, want.shape->height);
  return true;
}

}  // namespace morvessa::tiff_file
