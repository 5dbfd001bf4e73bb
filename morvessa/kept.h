// What another program stored beside a picture, and no pixel decides. It is read with the picture and written again as
// it was, where the file type has a place for it.
#pragma once
#include <string>
#include <utility>
#include <vector>

#include "morvessa/tag_directory.h"

namespace morvessa {

struct KeptData {
  // Whatever happens to the picture this stays true: who took it, when, where and with what; texts, the colour profile.
  TagDirectory main, exif, gps;  // of a TIFF file, or of the EXIF block in others; in one byte order
  // It may count places from the beginning of its EXIF block, so it stays where it was. No other type can keep it.
  Bytes maker_note;
  uint32_t maker_note_at = 0;
  Bytes profile;                                      // of the colours, as the ICC defines it
  std::vector<std::pair<std::string, Bytes>> chunks;  // of PNG
  std::vector<std::pair<int, Bytes>> markers;         // of JPEG
  std::string cards;                                  // of FITS
  bool bottom_first = false;                          // FITS: the order of its rows
  // True only while size, turn, order of rows and depth are those of the file: scales, places in the sky, regions.
  struct {
    std::string cards;
  } shaped;
  bool worth_a_copy = false;  // without `shaped` the user would miss something: Save leaves the old file alone
};
const KeptData& kept_of(const ImageFile&);
// What is left of it in a picture of another shape.
std::shared_ptr<const KeptData> reshaped(const std::shared_ptr<const KeptData>&);

struct TagsRead {
  int orientation = 1;  // of the picture's rows, as TIFF counts
  bool whole = true;    // false: there is more than could be kept
};
// The tags of a TIFF file, or of an EXIF block with a header like that of one.
TagsRead keep_tags(std::span<const uint8_t> file, KeptData&);
inline bool begins_with(std::span<const uint8_t> data, std::string_view name) {
  return std::string_view(reinterpret_cast<const char*>(data.data()), data.size()).starts_with(name);
}
// XMP names the orientation once more: pictures are saved upright.
void make_upright(Bytes& xmp);

bool profile_fits(const Bytes& profile, bool grey);  // is it one for greys, or for colours?

}  // namespace morvessa
