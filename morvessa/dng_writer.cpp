#include <algorithm>
#include <cstring>

#include "morvessa/codecs.h"
#include "morvessa/exif.h"
#include "platform/bytes.h"

namespace morvessa {
namespace {

// Adds the tags that describe the samples' colours.
void describe_mosaic(TagDirectory& main, std::string_view pattern, const CaptureInfo& info) {
  uint8_t cell[4];
  for (size_t i = 0; i < 4; ++i) cell[i] = static_cast<uint8_t>(std::string_view("RGB").find(pattern[i]));
  main.shorts(33421, {2, 2});
  main.bytes(33422, cell);
  main.signed_ratios(50721, {{32406, 10000},
                             {-15372, 10000},
                             {-4986, 10000},
                             {-9689, 10000},
                             {18758, 10000},
                             {415, 10000},
                             {557, 10000},
                             {-2040, 10000},
                             {10570, 10000}});
  // Returns 1 / gain in millionths: the signal that neutral grey gives in this colour, relative to green.
  const auto seen = [](float gain) {
    return gain > 0 ? static_cast<uint32_t>(std::clamp(1e6f / gain, 1e3f, 1e9f)) : 1000000;
  };
  main.ratios(50728, {{seen(info.gain_red), 1000000}, {1, 1}, {seen(info.gain_blue), 1000000}});
  main.shorts(50778, {21});  // the light for which the matrix above holds: daylight of 6500 K
}

// Returns all tags of the frame except the one that tells where in the file its samples begin. `size` is the number of
// bytes that the samples take.
TagDirectory frame_tags(const DibView& frame, std::string_view pattern, CaptureInfo info, const ExifParts& exif,
                        size_t size) {
  TagDirectory main;
  if (info.model.empty()) info.model = "Camera";
  describe(main, info, exif);
  main.longs(254, {0});  // 0 stands for the full picture, 1 for a thumbnail
  main.longs(256, {static_cast<uint32_t>(frame.width)});
  main.longs(257, {static_cast<uint32_t>(frame.height)});
  main.shorts(258, {static_cast<uint16_t>(frame.bits > 8 ? 16 : 8)});
  main.shorts(259, {1});  // 1 stands for samples that aren't compressed
  main.shorts(262, {static_cast<uint16_t>(pattern.empty() ? 34892 : 32803)});
  main.shorts(274, {static_cast<uint16_t>(std::clamp(info.orientation, 1, 8))});
  main.shorts(277, {1});
  main.longs(278, {static_cast<uint32_t>(frame.height)});
  main.longs(279, {static_cast<uint32_t>(size)});
  main.shorts(284, {1});
  main.bytes(50706, std::to_array<uint8_t>({1, 3, 0, 0}));
  main.bytes(50707, std::to_array<uint8_t>({1, 1, 0, 0}));
  main.text(50708, info.model);
  main.longs(50717, {(1u << frame.bits) - 1});  // the sample that stands for white
  if (!pattern.empty()) describe_mosaic(main, pattern, info);
  return main;
}

}  // namespace

Bytes encode_dng(const ImageFile& file, const SaveOptions&, std::string& error) {
  const DibView from = file.image.view();
  const uint32_t fourcc = file.image.fourcc();
  const std::string_view pattern = cfa_pattern(fourcc, from.height);
  if (pattern.empty() && fourcc != make_fourcc('Y', 'Y', 'Y', 'Y')) return refuse(error, kRawKind), Bytes();
  const size_t row_size = static_cast<size_t>(from.width) * (from.bits > 8 ? 2 : 1),
               size = row_size * static_cast<size_t>(from.height);

  constexpr uint32_t kHeader = 8;
  const ExifParts exif = exif_parts(file.info, kHeader);
  const auto at = static_cast<uint32_t>(kHeader + exif.bytes.size());
  TagDirectory main = frame_tags(from, pattern, file.info, exif, size);
  if (const Bytes info = pack_info(file); !info.empty()) main.bytes(kInfoTag, info);
  // The samples follow the directory, which still lacks the tag for their place. This tag will take 12 bytes.
  const uint32_t pixels = at + main.size() + 12;
  main.longs(273, {pixels});
  if (size > UINT32_MAX - pixels) return refuse(error, kNoMemory), Bytes();

  platform::ByteWriter start;
  start.text8({"II*\0", 4});
  start.u32(at);
  start.bytes(exif.bytes);
  main.write(start, at);
  Bytes out = start.take();
  out.resize(pixels + size);
  for (int y = 0; y < from.height; ++y) {
    memcpy(&out[pixels + row_size * static_cast<size_t>(y)], from.row(from.height - 1 - y), row_size);
  }
  return out;
}

}  // namespace morvessa
