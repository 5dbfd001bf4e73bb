#include "morvessa/kept.h"

#include <QByteArray>
#include <algorithm>
#include <cstring>
#include <pugixml.hpp>
#include <sstream>

#include "morvessa/exif.h"
#include "morvessa/fits.h"

namespace morvessa {
namespace {

using Tags = std::pair<uint16_t, uint16_t>;  // the first and the last of a range
// Who, when, where, with what; texts. In the directory for exposure all but sizes and places. Some programs put what
// belongs there into the main one.
constexpr Tags kTrue[] = {{269, 272},     {282, 283},     {285, 285},     {296, 296},     {305, 306},
                          {315, 316},     {18246, 18249}, {33432, 33434}, {33437, 33437}, {33723, 33723},
                          {34850, 34852}, {34855, 34869}, {36864, 36882}, {37377, 37395}, {37510, 37522},
                          {37888, 37893}, {40091, 40095}, {40960, 40961}, {41493, 42080}};
constexpr Tags kTrueExif[] = {{33434, 37120}, {37123, 37395}, {37397, 40961}, {41483, 41485}, {41493, 42240}};
// Electron microscopes and ImageJ: pixel sizes, regions.
constexpr Tags kShaped[] = {{34118, 34118}, {34680, 34682}, {50838, 50839}};
// The picture itself, raw frames, room for later; what is read by itself.
constexpr Tags kRenewed[] = {{254, 329},     {331, 532},     {700, 700},     {34377, 34377},
                             {34665, 34665}, {34675, 34675}, {34853, 34853}, {37121, 37122},
                             {40965, 40965}, {50706, 50837}, {59932, 59933}, {65100, 65101}};
bool among(std::span<const Tags> list, uint16_t tag) {
  return std::ranges::any_of(list, [tag](const Tags& t) { return tag >= t.first && tag <= t.second; });
}

// Whatever of XMP isn't in its vocabularies for texts: sizes, places, regions and history of the picture.
constexpr char kNoTexts[] =
    "(//* | //@*[name() != 'xml:lang'])[not(contains(' adobe:ns:meta/ http://www.w3.org/1999/02/22-rdf-syntax-ns#"
    " http://purl.org/dc/elements/1.1/ http://ns.adobe.com/xap/1.0/ http://ns.adobe.com/xap/1.0/rights/"
    " http://ns.adobe.com/photoshop/1.0/ http://ns.adobe.com/lightroom/1.0/"
    " http://iptc.org/std/Iptc4xmpCore/1.0/xmlns/ ', concat(' ', namespace-uri(), ' ')))]";
Bytes texts_of_xmp(const Bytes& xmp) {
  struct : pugi::xml_tree_walker {
    bool for_each(pugi::xml_node&) override { return depth() < 100; }  // the search takes the square of that
  } flat;
  pugi::xml_document texts;
  if (!texts.load_buffer(xmp.data(), xmp.size(), pugi::parse_full) || !texts.traverse(flat)) return {};
  pugi::xpath_node_set others = texts.select_nodes(kNoTexts);
  others.sort(true);  // inner ones first
  for (const auto& o : others) o.parent().remove_attribute(o.attribute()) || o.parent().remove_child(o.node());
  std::ostringstream out;
  texts.save(out, "", pugi::format_raw | pugi::format_no_declaration);
  const std::string text = out.str();
  return {text.begin(), text.end()};
}

// Places in the sky of a FITS file are told from a pixel. Empty: there is none that can be read.
std::string moved_places(std::string cards, double left, double first_rows) {
  if (cards.find("CRPIX1") == std::string::npos || cards.find("CRPIX2") == std::string::npos) return {};
  for (size_t at = 0; at < cards.size(); at += kFitsCard) {
    const std::string_view card = std::string_view(cards).substr(at, kFitsCard);
    const bool across = card.starts_with("CRPIX1");
    if (!across && !card.starts_with("CRPIX2")) continue;
    const auto pixel = fits_number(card.substr(10));
    if (!pixel) return {};
    const QByteArray moved = QByteArray::number(*pixel - (across ? left : first_rows), 'f', 8).rightJustified(20);
    cards.replace(at + 10, kFitsCard - 10, moved.leftJustified(kFitsCard - 10).toStdString());
  }
  return cards;
}

}  // namespace

const KeptData& kept_of(const ImageFile& file) {
  static const KeptData none;
  return file.kept ? *file.kept : none;
}

std::shared_ptr<const KeptData> keep_profile(Bytes profile) {
  return profile.empty() ? nullptr : std::make_shared<const KeptData>(KeptData{.profile = std::move(profile)});
}

std::shared_ptr<const KeptData> reshaped(const std::shared_ptr<const KeptData>& kept) {
  if (!kept) return nullptr;
  auto rest = std::make_shared<KeptData>(*kept);
  rest->main.erase_if([](uint16_t tag, size_t) { return !among(kTrue, tag); });
  rest->exif.erase_if([](uint16_t tag, size_t) { return !among(kTrueExif, tag); });
  rest->xmp = texts_of_xmp(kept->xmp);
  std::erase_if(rest->markers, [](const auto& marker) { return marker.first != 0xFE; });  // comments stay
  rest->lost_sky = rest->places.find("CRVAL1") != std::string::npos;
  rest->places.clear();
  rest->lost_words |= !rest->others.empty();
  rest->others.clear();
  rest->program = {};
  rest->worth_a_copy = false;
  return rest;
}

std::shared_ptr<const KeptData> cropped(const std::shared_ptr<const KeptData>& kept, const Cut& cut) {
  if (!kept) return nullptr;
  auto rest = std::make_shared<KeptData>(*reshaped(kept));
  rest->places = moved_places(kept->places, cut.left, kept->bottom_first ? cut.bottom : cut.top);
  rest->worth_a_copy = rest->lost_sky && !rest->places.empty();
  rest->lost_sky = rest->lost_sky && rest->places.empty();
  return rest;
}

TagsRead keep_tags(std::span<const uint8_t> file, KeptData& kept, uint32_t at) {
  const bool big = !file.empty() && file[0] == 'M';
  platform::ByteReader header(file, big);
  header.skip(2);
  if (header.u16() != 42) return {.whole = false};  // of files above 4 GB, too
  TagsRead found;
  const TagDirectory& main = found.main = kept.main = read_tags(file, at ? at : header.u32(), big, found.whole);
  kept.exif = read_tags(file, main.number(kExifTag), big, found.whole);
  kept.gps = read_tags(file, main.number(kGpsTag), big, found.whole);
  if (const uint32_t rows = main.number(274); rows > 0 && rows <= 8) kept.orientation = static_cast<int>(rows);
  for (const auto& [tag, bytes] : {std::pair(kXmp, &kept.xmp), {kProfileTag, &kept.profile}}) {
    if (const TagValue v = main.find(tag); v.type) bytes->assign(v.bytes.begin(), v.bytes.end());
  }
  kept.main.erase_if([&](uint16_t tag, size_t) {
    const bool shaped = among(kShaped, tag), stays = shaped || among(kTrue, tag);
    kept.worth_a_copy |= shaped;
    found.whole &= stays || among(kRenewed, tag);
    return !stays;
  });
  found.whole &= keep_captions(main.find(kResources).bytes, kept);
  kept.exif.erase_if([](uint16_t tag, size_t) { return among(kRenewed, tag); });
  if (const TagValue note = kept.exif.find(kMakerNote); note.bytes.size() > 4 && note.at - 8 > 65535) {
    kept.exif.erase(kMakerNote);  // no file grows by much for it
    found.whole = false;
  }
  return found;
}

bool keep_captions(std::span<const uint8_t> blocks, KeptData& kept) {  // each: sign, number, name, length, content
  platform::ByteReader in({std::ranges::search(blocks, std::string_view("8BIM\4\4")).begin(), blocks.end()}, true);
  in.skip(6);
  in.skip(in.u8() | 1);
  const auto captions = in.bytes(in.u32());
  if (in.ok() && !captions.empty()) {
    kept.main.erase(kCaptions);  // some programs cut the tag
    kept.main.undefined(kCaptions, captions);
  }
  return std::ranges::search(blocks, std::string_view("8BIM\x07\xD0")).empty();
}

void put_kept(KeptData kept, bool same_shape, ImageFile& file) {
  same_shape &= kept.orientation == 1;
  if (file.info == CaptureInfo{}) file.info = info_of(kept);
  file.holds_more |= !same_shape && kept.worth_a_copy;
  file.kept = std::make_shared<const KeptData>(std::move(kept));
  if (!same_shape) file.kept = reshaped(file.kept);
}

bool profile_fits(const Bytes& profile, bool grey) {
  return profile.size() >= 128 && memcmp(&profile[16], grey ? "GRAY" : "RGB ", 4) == 0;
}

}  // namespace morvessa
