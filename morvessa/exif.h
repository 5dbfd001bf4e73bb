// What is known about the taking of a picture, as TIFF, DNG and the EXIF blocks of JPEG and PNG tell it.
#pragma once
#include "morvessa/kept.h"
#include "morvessa/tag_directory.h"

namespace morvessa {

constexpr uint16_t kExifTag = 34665, kGpsTag = 34853;  // where the directories for exposure and position stand
constexpr uint16_t kProfileTag = 34675, kMakerNote = 37500;
constexpr uint16_t kInfoTag = 65100, kLayersTag = 65101;  // the suite's own, in TIFF files

// The directories for exposure and position, to stand at `at`; offsets 0 for one that has nothing to say. What was kept
// goes before what `info` says.
struct ExifParts {
  Bytes bytes;
  uint32_t exif = 0, gps = 0;
};
ExifParts exif_parts(const CaptureInfo& info, const KeptData& kept, uint32_t at, bool with_maker_note = false);
// The main directory's own share, and where those two stand.
void describe(TagDirectory& main, const CaptureInfo& info, const ExifParts&);
// All of it with a header of its own, as JPEG and PNG carry it; empty when nothing is known. most: bytes; what was kept
// is left out when there would be more.
Bytes exif_block(const ImageFile& file, size_t most = SIZE_MAX);

CaptureInfo info_of(const KeptData&);  // the way back, from files of other programs

}  // namespace morvessa
