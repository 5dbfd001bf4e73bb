// Capture information in TIFF, DNG and the EXIF blocks of JPEG and PNG.
#pragma once
#include "morvessa/tag_directory.h"

namespace morvessa {

constexpr uint16_t kExifTag = 34665, kGpsTag = 34853;     // where the directories for exposure and position stand
constexpr uint16_t kInfoTag = 65100, kLayersTag = 65101;  // the suite's own, in TIFF files

// The directories for exposure and position, to stand at `at`; offsets 0 for one that has nothing to say.
struct ExifParts {
  Bytes bytes;
  uint32_t exif = 0, gps = 0;
};
ExifParts exif_parts(const CaptureInfo& info, uint32_t at);
// The main directory's own share, and where those two stand.
void describe(TagDirectory& main, const CaptureInfo& info, const ExifParts&);
// All of it with a header of its own, as JPEG and PNG carry it; empty when nothing is known.
Bytes exif_block(const CaptureInfo&);
// The way back, from files of other programs: how the picture lies and, unless `info` is known already, who took it.
void read_exif(std::span<const uint8_t> block, ImageFile&);
// The tags of a TIFF file, or of an EXIF block with a header like that of one.
struct Tags {
  TagDirectory main, exif, gps;
  bool whole = true;  // false: there is more than could be read
};
// at: the place of the main directory; 0: the first
Tags read_all_tags(std::span<const uint8_t> file, uint32_t at = 0);
CaptureInfo info_of(const Tags&);

}  // namespace morvessa
