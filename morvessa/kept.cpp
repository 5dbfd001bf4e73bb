#include "morvessa/kept.h"

#include <algorithm>
#include <cstring>

#include "morvessa/exif.h"

namespace morvessa {
namespace {

constexpr uint16_t kXmp = 700;

// What every file says anew of its own picture, and the places of other directories.
constexpr uint16_t kRenewed[] = {
    254, 255, 256, 257, 258, 259, 262, 263,      264,     265,   266,   273,   274,      277,       278, 279, 280,
    281, 284, 288, 289, 290, 291, 292, 293,      297,     301,   317,   320,   321,      322,       323, 324, 325,
    332, 333, 334, 336, 337, 338, 339, 340,      341,     342,   347,   512,   513,      514,       515, 517, 518,
    519, 520, 521, 529, 530, 531, 532, kExifTag, kGpsTag, 40962, 40963, 40965, kInfoTag, kLayersTag};
// Pictures and layers of other programs, and tables that count places from the beginning of the file.
constexpr uint16_t kBound[] = {326, 327, 328, 330, 33628, 33629, 33630, 33631, 34412, 37724};

template <size_t N>
bool one_of(const uint16_t (&list)[N], uint16_t tag) {
  return std::ranges::find(list, tag) != std::end(list);
}

}  // namespace

const KeptData& kept_of(const ImageFile& file) {
  static const KeptData none;
  return file.kept ? *file.kept : none;
}

std::shared_ptr<const KeptData> reshaped(const std::shared_ptr<const KeptData>& kept) {
  if (!kept) return nullptr;
  auto rest = std::make_shared<KeptData>(*kept);
  rest->shaped = {};
  rest->worth_a_copy = false;
  return rest;
}

TagsRead keep_tags(std::span<const uint8_t> file, KeptData& kept) {
  TagsRead found;
  const bool big = !file.empty() && file[0] == 'M';
  platform::ByteReader header(file, big);
  header.skip(2);
  if (header.u16() != 42) return {.whole = false};  // of files above 4 GB, too
  kept.main = kept.exif = kept.gps = TagDirectory(big);
  const auto take = [&](uint32_t at, TagDirectory& directory) {
    for (const TagValue& v : read_tags(file, at, big, found.whole)) {
      if (&directory == &kept.main && v.tag == 274) found.orientation = static_cast<int>(v.number(big));
      if (v.tag == kMakerNote && v.bytes.size() > 4) {
        kept.maker_note.assign(v.bytes.begin(), v.bytes.end());
        kept.maker_note_at = v.at;
      } else if (v.tag == kProfileTag) {
        kept.profile.assign(v.bytes.begin(), v.bytes.end());
      } else if (one_of(kBound, v.tag)) {
        found.whole = false;
      } else if (v.tag == kXmp) {
        Bytes xmp(v.bytes.begin(), v.bytes.end());
        make_upright(xmp);
        directory.bytes(kXmp, xmp);
      } else if (!one_of(kRenewed, v.tag)) {
        directory.value(v);
      }
    }
  };
  const uint32_t main = header.u32();
  take(main, kept.main);
  bool known = true;
  for (const TagValue& v : read_tags(file, main, big, known)) {
    if (v.tag == kExifTag) take(v.number(big), kept.exif);
    if (v.tag == kGpsTag) take(v.number(big), kept.gps);
  }
  if (found.orientation < 1 || found.orientation > 8) found.orientation = 1;
  return found;
}

void make_upright(Bytes& xmp) {
  constexpr std::string_view kName = "tiff:Orientation";
  for (auto at = xmp.begin();;) {
    at = std::search(at, xmp.end(), kName.begin(), kName.end());
    if (xmp.end() - at < static_cast<ptrdiff_t>(kName.size()) + 3) return;
    at += kName.size();  // ="6" or >6<
    for (int i = 0; i < 3; ++i) {
      if (at[i] >= '2' && at[i] <= '8') at[i] = '1';
    }
  }
}

bool profile_fits(const Bytes& profile, bool grey) {
  return profile.size() >= 128 && memcmp(&profile[16], grey ? "GRAY" : "RGB ", 4) == 0;
}

}  // namespace morvessa
