#include "morvessa/kept.h"

#include <QXmlStreamWriter>
#include <algorithm>
#include <cstring>

#include "morvessa/exif.h"

namespace morvessa {
namespace {

using Tags = std::pair<uint16_t, uint16_t>;  // the first and the last of a range
// Who, when, where, with what; texts. In the directory for exposure all but sizes and places.
constexpr Tags kTrue[] = {{269, 272}, {282, 283},     {285, 285},     {296, 296},     {305, 306},
                          {315, 316}, {18246, 18249}, {33432, 33432}, {33723, 33723}, {40091, 40095}};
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

// Descriptions by programs for programs tell of sizes and scales: XML, JSON, lines of names and values.
bool for_programs(std::string_view text) {
  return text.starts_with('<') || text.starts_with('{') ||
         (text.find('=') != text.npos && text.find_first_of("\r\n") != text.npos);
}

// Vocabularies of XMP that name no size, place or history of the picture, and their frame.
constexpr QStringView kTexts =
    u" adobe:ns:meta/ http://www.w3.org/1999/02/22-rdf-syntax-ns# http://www.w3.org/XML/1998/namespace"
    u" http://purl.org/dc/elements/1.1/ http://ns.adobe.com/xap/1.0/ http://ns.adobe.com/xap/1.0/rights/"
    u" http://ns.adobe.com/photoshop/1.0/ http://ns.adobe.com/lightroom/1.0/"
    u" http://iptc.org/std/Iptc4xmpCore/1.0/xmlns/ ";
Bytes texts_of_xmp(const Bytes& xmp) {
  const auto is_text = [](QStringView name) { return kTexts.contains(' ' + name.toString() + ' '); };
  QXmlStreamReader in(QByteArray(reinterpret_cast<const char*>(xmp.data()), static_cast<qsizetype>(xmp.size())));
  QByteArray texts;
  QXmlStreamWriter out(&texts);
  while (in.readNext() != QXmlStreamReader::EndDocument && !in.hasError()) {
    if (in.isStartElement() && !is_text(in.namespaceUri())) {
      in.skipCurrentElement();
    } else if (in.isStartElement()) {
      for (const auto& name : in.namespaceDeclarations())
        out.writeNamespace(name.namespaceUri().toString(), name.prefix().toString());
      out.writeStartElement(in.namespaceUri().toString(), in.name().toString());
      for (const auto& attribute : in.attributes()) {
        if (is_text(attribute.namespaceUri())) out.writeAttribute(attribute);
      }
    } else if (!in.isStartDocument()) {
      out.writeCurrentToken(in);
    }
  }
  return in.hasError() ? Bytes() : Bytes(texts.begin(), texts.end());
}

}  // namespace

const KeptData& kept_of(const ImageFile& file) {
  static const KeptData none;
  return file.kept ? *file.kept : none;
}

std::shared_ptr<const KeptData> reshaped(const std::shared_ptr<const KeptData>& kept) {
  if (!kept) return nullptr;
  auto rest = std::make_shared<KeptData>(*kept);
  rest->main.erase_if([](uint16_t tag, size_t) { return !among(kTrue, tag); });
  rest->exif.erase_if([](uint16_t tag, size_t) { return !among(kTrueExif, tag); });
  if (for_programs(text_in(rest->main, kDescription))) rest->main.erase(kDescription);
  rest->xmp = texts_of_xmp(kept->xmp);
  std::erase_if(rest->markers, [](const auto& marker) { return marker.first != 0xFE; });  // comments stay
  rest->places.clear();
  rest->worth_a_copy = false;
  return rest;
}

TagsRead keep_tags(std::span<const uint8_t> file, KeptData& kept) {
  TagsRead found;
  const bool big = !file.empty() && file[0] == 'M';
  platform::ByteReader header(file, big);
  header.skip(2);
  if (header.u16() != 42) return {.whole = false};  // of files above 4 GB, too
  const auto read = [&](uint32_t at) {
    TagDirectory tags(big);
    for (const TagValue& v : at ? read_tags(file, at, big, found.whole) : std::vector<TagValue>()) {
      found.size += 12 + v.bytes.size();
      tags.value(v);
    }
    return tags;
  };
  const TagDirectory& main = found.main = kept.main = read(header.u32());
  kept.exif = read(main.find(kExifTag).number(big));
  kept.gps = read(main.find(kGpsTag).number(big));
  if (const uint32_t rows = main.find(274).number(big); rows > 0 && rows <= 8)
    found.orientation = static_cast<int>(rows);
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
  if (in.ok()) kept.main.undefined(kCaptions, captions);
  return std::ranges::search(blocks, std::string_view("8BIM\x07\xD0")).empty();
}

void put_kept(KeptData kept, bool same_shape, ImageFile& file) {
  const std::string text = text_in(kept.main, kDescription);
  const bool program = text != file.info.description && for_programs(text);  // else the user has typed it
  kept.worth_a_copy |= program && !text.starts_with("{\"shape\"") && !text.starts_with("ImageJ=");
  if (file.info == CaptureInfo{}) file.info = info_of(kept);
  if (program) file.info.description.clear();
  file.holds_more |= !same_shape && kept.worth_a_copy;
  file.kept = std::make_shared<const KeptData>(std::move(kept));
  if (!same_shape) file.kept = reshaped(file.kept);
}

bool profile_fits(const Bytes& profile, bool grey) {
  return profile.size() >= 128 && memcmp(&profile[16], grey ? "GRAY" : "RGB ", 4) == 0;
}

}  // namespace morvessa
