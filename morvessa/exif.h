// What is known about the taking of a picture, as TIFF, DNG and the EXIF blocks of JPEG and PNG tell it.
#pragma once
#include "morvessa/kept.h"
#include "morvessa/tag_directory.h"

namespace morvessa {

constexpr uint16_t kExifTag = 34665, kGpsTag = 34853;  // where the directories for exposure and position stand
constexpr uint16_t kDescription = 270, kXmp = 700, kCaptions = 33723, kResources = 34377, kProfileTag = 34675,
                   kMakerNote = 37500;
constexpr uint16_t kInfoTag = 65100, kLayersTag = 65101;  // the suite's own, in TIFF files

// The directories for exposure and position, to stand at `at`; offsets 0 for one that has nothing to say. What was kept
// goes before what `info` says.
struct ExifParts {
  Bytes bytes;
  uint32_t exif = 0, gps = 0;
};
ExifParts exif_parts(const CaptureInfo& info, const KeptData& kept, uint32_t at);
// To the place where it stood, since it may count places from the beginning of its file or block; `out` has the header
// of 8 bytes.
void put_maker_note(const KeptData&, platform::ByteWriter& out);
// The main directory's own share, and where those two stand.
void describe(TagDirectory& main, const CaptureInfo& info, const ExifParts&);
// All of it with a header of its own, as JPEG and PNG carry it; empty when nothing is known.
Bytes exif_block(const CaptureInfo&);
// The way back, from files of other programs: how the picture lies and, unless `info` is known already, who took it.
void read_exif(std::span<const uint8_t> block, ImageFile&);
CaptureInfo info_of(const KeptData&);
std::string text_in(const TagDirectory&, uint16_t tag);

}  // namespace morvessa
