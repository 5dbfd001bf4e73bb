// Capture information in TIFF, DNG and the EXIF blocks of JPEG and PNG.
#pragma once
#include "morvessa/tag_directory.h"

namespace morvessa {

// The values of these tags are the offsets of two directories: one about the exposure (EXIF), and one about the place
// on earth (GPS).
constexpr uint16_t kExifTag = 34665, kGpsTag = 34853;
constexpr uint16_t kInfoTag = 65100, kLayersTag = 65101;  // the suite's own tags in TIFF files

// The bytes of the directories for exposure and position. They must be written at the offset `at` that exif_parts was
// given. `exif` and `gps` are the offsets of the two directories in the file, or 0 for an empty one.
struct ExifParts {
  Bytes bytes;
  uint32_t exif = 0, gps = 0;
};
ExifParts exif_parts(const CaptureInfo& info, uint32_t at);
// Adds to the main directory the tags that belong there, and the offsets of the two other directories.
void describe(TagDirectory& main, const CaptureInfo& info, const ExifParts&);
// Returns a header and all three directories, as JPEG and PNG files contain them. Returns nothing if no information is
// known.
Bytes exif_block(const CaptureInfo&);
// Reads an EXIF block, also one that another program has written. Takes the picture's orientation from it, and also the
// capture information if the ImageFile has none yet.
void read_exif(std::span<const uint8_t> block, ImageFile&);
// The tags of a TIFF file, or of an EXIF block, which has the same header.
struct Tags {
  TagDirectory main, exif, gps;
  bool whole = true;  // whether everything in the file's directories could be read
};
// Reads the main directory at offset `at`, or the file's first directory if `at` is 0. Also reads the EXIF and GPS
// directories to which it points.
Tags read_all_tags(std::span<const uint8_t> file, uint32_t at = 0);
CaptureInfo info_of(const Tags&);

}  // namespace morvessa
