#include "morvessa/kept.h"

#include <QXmlStreamWriter>
#include <algorithm>
#include <cstring>

#include "morvessa/exif.h"

namespace morvessa {
namespace {

using Tags = std::pair<uint16_t, uint16_t>;  // the first and the last of a range
// Who, when, where, with what; texts.
constexpr Tags kTrue[] = {{269, 272},     {285, 285},     {305, 306},     {315, 319},     {18246, 18249},
                          {33432, 33434}, {33437, 33437}, {33723, 33723}, {34850, 34852}, {34855, 34869},
                          {36864, 36882}, {37377, 37395}, {37397, 37499}, {37501, 37522}, {37888, 37893},
                          {40091, 40095}, {40960, 40961}, {41483, 41485}, {41493, 41996}, {42016, 42080},
                          {42240, 42240}, {50341, 50341}};
// Electron microscopes and ImageJ: pixel sizes, regions.
constexpr Tags kShaped[] = {{34118, 34118}, {34680, 34682}, {50838, 50839}};
// The picture itself, raw frames, room for later; places of what is read by itself.
constexpr Tags kRenewed[] = {{254, 329},     {331, 532},     {700, 700},     {33421, 33422}, {34377, 34377},
                             {34665, 34665}, {34675, 34675}, {34853, 34853}, {37121, 37122}, {40962, 40965},
                             {50706, 50837}, {59932, 59933}, {65100, 65101}};
bool among(std::span<const Tags> list, uint16_t tag) {
  return std::ranges::any_of(list, [tag](const Tags& t) { return tag >= t.first && tag <= t.second; });
}

// Descriptions by programs for programs tell of sizes and scales: XML, JSON, lines of names and values.
bool for_programs(std::string_view text, bool own) {
  return text.starts_with('<') || text.starts_with('{') ||
         (!own && text.find('=') != text.npos && text.find_first_of("\r\n") != text.npos);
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

// Of Adobe's numbered blocks the one of captions and names, 1028: sign, number, name, length, content.
Bytes texts_of_resources(const Bytes& all) {
  const auto first = std::ranges::search(all, std::string_view("8BIM\4\4")).begin();
  platform::ByteReader in({first, all.end()}, true);
  in.skip(6);
  in.skip(in.u8() | 1);
  const size_t size = in.u32();
  in.skip(size + size % 2);
  return in.ok() ? Bytes(first, first + static_cast<ptrdiff_t>(in.position())) : Bytes();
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
  rest->xmp = texts_of_xmp(kept->xmp);
  rest->resources = texts_of_resources(kept->resources);
  return rest;
}

TagsRead keep_tags(std::span<const uint8_t> file, KeptData& kept) {
  TagsRead found;
  const bool big = !file.empty() && file[0] == 'M';
  platform::ByteReader header(file, big);
  header.skip(2);
  if (header.u16() != 42) return {.whole = false};  // of files above 4 GB, too
  kept.main = kept.exif = kept.gps = kept.shaped.main = kept.shaped.exif = TagDirectory(big);
  const auto read = [&](uint32_t at) {
    const std::vector<TagValue> all = read_tags(file, at, big, found.whole);
    for (const TagValue& v : all) found.size += 12 + v.bytes.size();
    return all;
  };
  const auto sort = [&](const std::vector<TagValue>& all, TagDirectory& stays, TagDirectory& shaped) {
    const bool main = &stays == &kept.main;
    for (const TagValue& v : all) {
      if (v.tag == kMakerNote && v.bytes.size() > 4 && v.at >= 8 && v.at <= 65535) {  // no file grows by much for it
        kept.maker_note.assign(v.bytes.begin(), v.bytes.end());
        kept.maker_note_at = v.at;
      } else if (among(kTrue, v.tag)) {
        stays.value(v);
      } else if (main ? among(kShaped, v.tag) : v.tag != kMakerNote && !among(kRenewed, v.tag)) {
        shaped.value(v);
        kept.worth_a_copy |= main;
      } else {
        found.whole &= among(kRenewed, v.tag);
      }
    }
  };
  found.main = read(header.u32());
  sort(found.main, kept.main, kept.shaped.main);
  for (const TagValue& v : found.main) {
    const auto bytes = [&] { return Bytes(v.bytes.begin(), v.bytes.end()); };
    if (v.tag == 274 && v.number(big) <= 8) found.orientation = std::max(1, static_cast<int>(v.number(big)));
    if (v.tag == kXmp) kept.xmp = bytes();
    if (v.tag == kResources) kept.resources = bytes();
    if (v.tag == kProfileTag) kept.profile = bytes();
    if (v.tag == kExifTag) sort(read(v.number(big)), kept.exif, kept.shaped.exif);
    if (v.tag == kGpsTag)
      for (const TagValue& place : read(v.number(big))) kept.gps.value(place);
  }
  return found;
}

void put_kept(KeptData kept, bool own, bool same_shape, ImageFile& file) {
  if (const std::string text = text_in(kept.main, kDescription); for_programs(text, own)) {
    kept.worth_a_copy |= !text.starts_with("{\"shape\"");
    kept.shaped.main.value(kept.main.find(kDescription));
    kept.main.erase(kDescription);
  }
  if (!own) file.info = info_of(kept);
  file.kept = std::make_shared<const KeptData>(std::move(kept));
  if (same_shape) return;
  file.holds_more |= file.kept->worth_a_copy;
  file.kept = reshaped(file.kept);
}

bool profile_fits(const Bytes& profile, bool grey) {
  return profile.size() >= 128 && memcmp(&profile[16], grey ? "GRAY" : "RGB ", 4) == 0;
}

}  // namespace morvessa
