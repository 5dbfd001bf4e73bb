// What another program stored beside a picture. It is written again where the file type has a place for it, but only
// what is known to be true still. Anything else sets ImageFile::holds_more: then Save makes a copy.
#pragma once
#include <string>
#include <utility>
#include <vector>

#include "morvessa/tag_directory.h"

namespace morvessa {

struct KeptData {
  TagDirectory main, exif, gps;  // of a TIFF file, or of the EXIF block in others; in one byte order
  Bytes profile;                 // of the colours, as the ICC defines it
  Bytes xmp;                     // texts once more, and whatever its programs say
  std::vector<std::pair<std::string, Bytes>> chunks;  // of PNG
  std::vector<std::pair<int, Bytes>> markers;         // of JPEG
  std::string cards, places, others;                  // of FITS; places in the sky and the like; unknown ones
  int orientation = 1;                                // of the rows in the file, as TIFF counts
  bool bottom_first = false;                          // FITS: the order of its rows
  TagDirectory program;                               // TIFF: a description by a program for programs
  bool worth_a_copy = false;                          // reshaped() loses what the user would miss
  bool lost_sky = false;                              // it was solved, but isn't any more
  bool lost_words = false;                            // there were `others`
};
const KeptData& kept_of(const ImageFile&);
std::shared_ptr<const KeptData> keep_profile(Bytes);  // and nothing else; null without one
// What is still true of a picture with another size, turn, order of rows or depth than in the file: who took it, when,
// where and with what; texts, the colour profile. The others are scales, places in the sky, regions.
std::shared_ptr<const KeptData> reshaped(const std::shared_ptr<const KeptData>&);
// The same of a part that was cut out. It keeps its place in the sky.
struct Cut {
  double left = 0, top = 0, bottom = 0;
};
std::shared_ptr<const KeptData> cropped(const std::shared_ptr<const KeptData>&, const Cut&);

struct TagsRead {
  TagDirectory main;  // all of it
  bool whole = true;  // false: there is more than could be kept, which matters in TIFF files alone
};
// The tags of a TIFF file, or of an EXIF block with a header like that of one. at: where the picture's directory
// stands; 0: it is the first.
TagsRead keep_tags(std::span<const uint8_t> file, KeptData&, uint32_t at = 0);
// Captions among the numbered blocks of Adobe's programs. False: somebody has drawn paths there, too.
bool keep_captions(std::span<const uint8_t> blocks, KeptData&);
// When the suite's own data have been read. same_shape: it shows all that the file does.
void put_kept(KeptData, bool same_shape, ImageFile&);

inline bool begins_with(std::span<const uint8_t> data, std::string_view name) {
  return std::string_view(reinterpret_cast<const char*>(data.data()), data.size()).starts_with(name);
}
bool profile_fits(const Bytes& profile, bool grey);  // is it one for greys, or for colours?

}  // namespace morvessa
