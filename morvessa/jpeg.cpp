#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <map>
#include <new>

#include <jpeglib.h>

#include <jerror.h>

#include "morvessa/codecs.h"
#include "morvessa/exif.h"
#include "morvessa/library_calls.h"
#include "morvessa/pixels.h"
#include "platform/memory.h"

namespace morvessa {
namespace {

constexpr int kMostScans = 100;  // a small file with many more keeps a processor busy for minutes
constexpr size_t kLongestMarker = 65533, kLongestExif = kLongestMarker - 6;
constexpr int kExifMarker = JPEG_APP0 + 1, kProfileMarker = JPEG_APP0 + 2, kInfoMarker = JPEG_APP0 + 10,
              kResourcesMarker = JPEG_APP0 + 13, kAdobeMarker = JPEG_APP0 + 14;
// What markers begin with.
constexpr std::string_view kInfoName{"ZQFI\0", 5}, kLayersName{"ZQFL\0", 5}, kExifName{"Exif\0\0", 6},
    kProfileName{"ICC_PROFILE\0", 12}, kXmpName{"http://ns.adobe.com/xap/1.0/\0", 29},
    kResourcesName{"Photoshop 3.0\0", 14}, kIndexName{"MPF\0", 4}, kSignatureName{"JP"}, kHeatName{"FLIR\0", 5};

using Markers = std::vector<std::pair<int, Bytes>>;

struct Errors : jpeg_error_mgr {
  jmp_buf back;
  bool ended = false;  // the library made up an end of the file
  char text[JMSG_LENGTH_MAX] = "";
};

[[noreturn]] void leave(j_common_ptr codec) {
  auto* errors = static_cast<Errors*>(codec->err);
  errors->format_message(codec, errors->text);
  longjmp(errors->back, 1);
}

// What the library only warns of, and fills with grey: half a picture looks like data.
void warned(j_common_ptr codec, int level) {
  if (level >= 0) return;
  const int code = codec->err->msg_code;
  // The end marker alone may be missing. Where there are pixels to come, the next warning tells.
  if (code == JWRN_JPEG_EOF) static_cast<Errors*>(codec->err)->ended = true;
  if (code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE || code == JWRN_ARITH_BAD_CODE) leave(codec);
}

// In several scans each adds to the picture: without the last ones it is whole in size, but not in its details.
bool scans_missing(const jpeg_decompress_struct& codec) {
  if (!codec.coef_bits) return jpeg_has_multiple_scans(const_cast<j_decompress_ptr>(&codec));
  return std::any_of(codec.coef_bits[0], codec.coef_bits[codec.num_components],
                     [](int missing) { return missing != 0; });
}

void count_scans(j_common_ptr codec) {
  if (reinterpret_cast<j_decompress_ptr>(codec)->input_scan_number > kMostScans) {
    codec->err->msg_code = JERR_BAD_PROGRESSION;
    leave(codec);
  }
}

void install(Errors& errors) {
  jpeg_std_error(&errors);
  errors.error_exit = leave;
  errors.emit_message = warned;
  errors.output_message = [](j_common_ptr) {};
}

struct Reader : jpeg_decompress_struct {
  Reader() { memset(static_cast<jpeg_decompress_struct*>(this), 0, sizeof(jpeg_decompress_struct)); }
  ~Reader() { jpeg_destroy_decompress(this); }
};
struct Writer : jpeg_compress_struct {
  Writer() { memset(static_cast<jpeg_compress_struct*>(this), 0, sizeof(jpeg_compress_struct)); }
  ~Writer() { jpeg_destroy_compress(this); }
};

// Where the written file grows.
struct Sink : jpeg_destination_mgr {
  explicit Sink(size_t first) : bytes(first) {
    init_destination = [](j_compress_ptr codec) { static_cast<Sink*>(codec->dest)->offer(0); };
    empty_output_buffer = [](j_compress_ptr codec) -> boolean {
      auto* sink = static_cast<Sink*>(codec->dest);
      const size_t used = sink->bytes.size();
      try {
        sink->bytes.resize(2 * used);
      } catch (const std::bad_alloc&) {
        codec->err->msg_code = JERR_OUT_OF_MEMORY;
        leave(reinterpret_cast<j_common_ptr>(codec));
      }
      sink->offer(used);
      return TRUE;
    };
    term_destination = [](j_compress_ptr codec) {
      auto* sink = static_cast<Sink*>(codec->dest);
      sink->bytes.resize(sink->bytes.size() - sink->free_in_buffer);
    };
  }
  void offer(size_t from) {
    next_output_byte = bytes.data() + from;
    free_in_buffer = bytes.size() - from;
  }
  Bytes bytes;
};

// Each 8 x 8 block takes a bit of the file at least, unless it is coded arithmetically. Many scans need all
// coefficients at once.
bool plausible(const jpeg_decompress_struct& codec, size_t file_size) {
  uint64_t blocks = 0;
  for (int i = 0; i < codec.num_components; ++i) {
    blocks += uint64_t{codec.comp_info[i].width_in_blocks} * codec.comp_info[i].height_in_blocks;
  }
  if (!codec.arith_code && blocks / 8 > file_size) return false;
  return !jpeg_has_multiple_scans(const_cast<j_decompress_ptr>(&codec)) ||
         blocks * sizeof(JBLOCK) < platform::memory_available() / 2;
}

// Ink to light; files marked by Adobe hold it inverted.
void cmyk_row(const uint8_t* from, uint8_t* to, int width, bool inverted) {
  const unsigned flip = inverted ? 0 : 255;
  for (int x = 0; x < width; ++x) {
    const unsigned key = from[4 * x + 3] ^ flip;
    for (int c = 0; c < 3; ++c) to[3 * x + 2 - c] = static_cast<uint8_t>(((from[4 * x + c] ^ flip) * key + 127) / 255);
  }
}

// The index of further pictures names views from other sides. Its others are previews, and maps for bright screens.
bool has_views(std::span<const uint8_t> index) {
  bool whole = true;
  const bool big_endian = !index.empty() && index[0] == 'M';
  platform::ByteReader header(index, big_endian);
  header.skip(4);
  const TagDirectory tags = read_tags(index, header.u32(), big_endian, whole);
  for (platform::ByteReader in(tags.find(0xB002).bytes, big_endian); in.left() >= 16; in.skip(12)) {
    if ((in.u32() >> 16 & 0xFF) == 2) return true;
  }
  return false;
}

void add_marker(Markers& markers, int marker, std::string_view name, const Bytes& data) {
  if (data.empty() || name.size() + data.size() > kLongestMarker) return;
  Bytes whole(name.begin(), name.end());
  whole.insert(whole.end(), data.begin(), data.end());
  markers.emplace_back(marker, std::move(whole));
}

void add_captions(const KeptData& kept, Markers& markers) {
  const TagValue captions = kept.main.find(kCaptions);
  platform::ByteWriter block(true);
  block.text8({"8BIM\4\4\0\0", 8});
  block.u32(static_cast<uint32_t>(captions.bytes.size()));
  block.bytes(captions.bytes);
  block.zeros(block.size() & 1);
  if (captions.type) add_marker(markers, kResourcesMarker, kResourcesName, block.take());
}

// What stands beside the picture.
void read_markers(const jpeg_decompress_struct& codec, ImageFile& file) {
  KeptData kept;
  std::map<int, std::span<const uint8_t>> profile;  // by the parts' numbers
  Bytes resources;                                  // of Adobe's programs
  bool alone = true, same_size = true;
  const Point32 size{static_cast<int>(codec.image_width), static_cast<int>(codec.image_height)};
  for (const auto* marker = codec.marker_list; marker; marker = marker->next) {
    const std::span<const uint8_t> data{marker->data, marker->data_length};
    const auto behind = [&](std::string_view name) { return data.subspan(name.size()); };
    const auto begins = [&](std::string_view name) { return begins_with(data, name); };
    const int id = marker->marker;
    if (id == JPEG_APP0 || id == kAdobeMarker || begins(kSignatureName)) continue;  // of these very pixels
    if (id == kInfoMarker && begins(kInfoName)) {
      same_size = unpack_info(behind(kInfoName), file, size);
    } else if (id == kInfoMarker && begins(kLayersName)) {
      file.layers.assign(data.begin() + kLayersName.size(), data.end());
    } else if (id == kExifMarker && begins(kExifName)) {
      keep_tags(behind(kExifName), kept);
    } else if (begins(kXmpName)) {
      kept.xmp.assign(data.begin() + kXmpName.size(), data.end());
    } else if (begins(kResourcesName)) {
      resources.insert(resources.end(), data.begin() + kResourcesName.size(), data.end());
    } else if (id == kProfileMarker && begins(kProfileName) && data.size() > kProfileName.size() + 2) {
      profile[data[kProfileName.size()]] = data.subspan(kProfileName.size() + 2);
    } else if (begins(kIndexName)) {
      alone = false;
      file.holds_more |= has_views(behind(kIndexName));
    } else {
      kept.markers.emplace_back(id, Bytes(data.begin(), data.end()));
      kept.worth_a_copy |= begins(kHeatName);
    }
  }
  if (!same_size) file.layers.clear();
  for (const auto& [number, part] : profile) kept.profile.insert(kept.profile.end(), part.begin(), part.end());
  file.holds_more |= !keep_captions(resources, kept);
  put_kept(std::move(kept), alone, file);
  file.holds_more |= exif_block(file, 2 * kLongestExif).size() > kLongestExif;
}

Markers markers_of(const ImageFile& file, bool grey) {
  Markers markers;
  const KeptData& kept = kept_of(file);
  add_marker(markers, kExifMarker, kExifName, exif_block(file, kLongestExif));
  const Point32 size{file.image.width(), file.image.height()};
  add_marker(markers, kInfoMarker, kInfoName,
             pack_info(file, file.calibration > 0 || !file.layers.empty() ? size : Point32()));
  add_marker(markers, kInfoMarker, kLayersName, file.layers);
  constexpr size_t kPart = kLongestMarker - kProfileName.size() - 2;
  const size_t parts = (kept.profile.size() + kPart - 1) / kPart;
  for (size_t i = 0; i < parts && parts < 256 && profile_fits(kept.profile, grey); ++i) {
    const auto from = kept.profile.begin() + static_cast<ptrdiff_t>(i * kPart);
    Bytes part{static_cast<uint8_t>(i + 1), static_cast<uint8_t>(parts)};
    part.insert(part.end(), from, std::min(from + kPart, kept.profile.end()));
    add_marker(markers, kProfileMarker, kProfileName, part);
  }
  const bool room = kXmpName.size() + kept.xmp.size() <= kLongestMarker;  // else its texts will do
  add_marker(markers, kExifMarker, kXmpName, room ? kept.xmp : reshaped(file.kept)->xmp);
  add_captions(kept, markers);
  markers.insert(markers.end(), kept.markers.begin(), kept.markers.end());
  return markers;
}

Point32 resolution_of(const jpeg_decompress_struct& codec) {
  const double unit = codec.density_unit == 1 ? 1 / 0.0254 : codec.density_unit == 2 ? 100 : 0;
  return {static_cast<int32_t>(codec.X_density * unit + 0.5), static_cast<int32_t>(codec.Y_density * unit + 0.5)};
}

// Per centimetre, or per inch where that is the whole number: 72 must not become 71.
void put_resolution(Point32 metre, jpeg_compress_struct& codec) {
  if (metre.x < 100 || metre.y < 100 || std::max(metre.x, metre.y) > 6553500) return;
  const double inch = metre.x * 0.0254;
  const bool inches = std::abs(inch - std::round(inch)) < 0.0254 && metre.x % 100 != 0;
  const double unit = inches ? 0.0254 : 0.01;
  codec.density_unit = inches ? 1 : 2;
  codec.X_density = static_cast<UINT16>(std::lround(metre.x * unit));
  codec.Y_density = static_cast<UINT16>(std::lround(metre.y * unit));
}

// Both inside guarded(). `line` has room for a row of inks, or of colours.
void read_rows(jpeg_decompress_struct& codec, const DibEdit& to, uint8_t* line) {
  jpeg_start_decompress(&codec);
  while (codec.output_scanline < codec.output_height) {
    uint8_t* row = to.row(to.height - 1 - static_cast<int>(codec.output_scanline));
    const bool ink = codec.out_color_space == JCS_CMYK;
    uint8_t* target = ink ? line : row;
    jpeg_read_scanlines(&codec, &target, 1);
    if (ink) cmyk_row(target, row, to.width, codec.saw_Adobe_marker);
  }
}
void write_rows(jpeg_compress_struct& codec, const DibView& from, uint8_t* line) {
  while (codec.next_scanline < codec.image_height) {
    const int y = from.height - 1 - static_cast<int>(codec.next_scanline);
    auto* row = const_cast<JSAMPROW>(from.row(y));
    if (from.bits != 24 && codec.input_components == 3) {
      bgr_row(from, y, line);
      row = line;
    }
    jpeg_write_scanlines(&codec, &row, 1);
  }
}

}  // namespace

bool decode_jpeg(std::span<const uint8_t> bytes, ImageFile& file, std::string& error, const Want& want) {
  Errors errors;
  install(errors);
  Reader codec;
  codec.err = &errors;
  jpeg_progress_mgr progress{};
  progress.progress_monitor = count_scans;
  const auto fail = [&] {
    const bool early = errors.ended || errors.msg_code == JERR_INPUT_EOF;
    const bool unknown = errors.msg_code == JERR_BAD_PRECISION || errors.msg_code == JERR_SOF_UNSUPPORTED;
    return refuse_logged(error, early ? kEndsEarly : unknown ? kUnknownKind : kDamaged, errors.text);
  };
  if (!guarded(errors.back, [&] {
        jpeg_create_decompress(&codec);
        codec.progress = &progress;
        jpeg_mem_src(&codec, bytes.data(), bytes.size());
        jpeg_save_markers(&codec, JPEG_COM, 0xFFFF);
        for (int i = 0; i < 16; ++i) jpeg_save_markers(&codec, JPEG_APP0 + i, 0xFFFF);
        jpeg_read_header(&codec, TRUE);
      })) {
    return fail();
  }
  const bool grey = codec.jpeg_color_space == JCS_GRAYSCALE;
  const bool ink = codec.jpeg_color_space == JCS_CMYK || codec.jpeg_color_space == JCS_YCCK;
  read_markers(codec, file);
  const int orientation = file.kept->orientation;
  if (want.shape) {
    *want.shape = {static_cast<int>(codec.image_width), static_cast<int>(codec.image_height), grey ? 8 : 24};
    if (on_its_side(orientation)) std::swap(want.shape->width, want.shape->height);
    return true;
  }
  if (!plausible(codec, bytes.size())) return refuse(error, kEndsEarly);

  codec.out_color_space = grey ? JCS_GRAYSCALE : ink ? JCS_CMYK : JCS_EXT_BGR;
  if (want.side > 0) {  // an eighth, a quarter or half of the size costs that much less
    const auto longer = static_cast<int64_t>(std::max(codec.image_width, codec.image_height));
    codec.scale_num = 1;
    while (codec.scale_num < 8 && longer * codec.scale_num / 8 < want.side) codec.scale_num *= 2;
    codec.scale_denom = 8;
    codec.do_fancy_upsampling = FALSE;
  }
  if (!guarded(errors.back, [&] { jpeg_calc_output_dimensions(&codec); })) return fail();
  file.image =
      PackedDib::create(static_cast<int>(codec.output_width), static_cast<int>(codec.output_height), grey ? 8 : 24);
  if (!file.image) return refuse(error, kNoMemory);
  const DibEdit to = file.image.edit();
  Bytes line(ink ? size_t{4} * codec.output_width : 0);
  if (!guarded(errors.back, [&] { read_rows(codec, to, line.data()); })) return fail();
  if (errors.ended && scans_missing(codec)) return fail();
  // Phones put a film behind the picture's end.
  const bool ends = guarded(errors.back, [&] { jpeg_finish_decompress(&codec); });
  const std::span<const uint8_t> behind{codec.src->next_input_byte, errors.ended ? 0 : codec.src->bytes_in_buffer};
  if (!std::ranges::search(behind, std::string_view("ftyp")).empty()) {
    file.holds_more = true;
    file.kept = reshaped(file.kept);  // it tells where the film begins
  }
  file.holds_more |= ink || !ends;
  file.image.set_resolution(resolution_of(codec));
  return set_upright(file.image, orientation) || refuse(error, kNoMemory);
}

Bytes encode_jpeg(const ImageFile& file, const SaveOptions& options, std::string& error) {
  const DibView from = file.image.view();
  const bool grey = from.bits == 8 && grey_table(from);
  if (std::max(from.width, from.height) > JPEG_MAX_DIMENSION) return refuse(error, kNoMemory), Bytes();
  const auto markers = markers_of(file, grey);

  Errors errors;
  install(errors);
  Writer codec;
  codec.err = &errors;
  Bytes line(size_t{3} * static_cast<size_t>(from.width));
  Sink sink(size_t{65536} + static_cast<size_t>(from.width) * static_cast<size_t>(from.height) / 2);
  const Point32 resolution = file.image.resolution();
  const bool ok = guarded(errors.back, [&] {
    jpeg_create_compress(&codec);
    codec.dest = &sink;
    codec.image_width = static_cast<JDIMENSION>(from.width);
    codec.image_height = static_cast<JDIMENSION>(from.height);
    codec.input_components = grey ? 1 : 3;
    codec.in_color_space = grey ? JCS_GRAYSCALE : JCS_EXT_BGR;
    jpeg_set_defaults(&codec);
    jpeg_set_quality(&codec, std::clamp(options.quality, 1, 100), TRUE);
    for (int i = 0; i < codec.num_components; ++i)
      codec.comp_info[i].h_samp_factor = codec.comp_info[i].v_samp_factor = 1;
    put_resolution(resolution, codec);
    jpeg_start_compress(&codec, TRUE);
    for (const auto& m : markers) {
      jpeg_write_marker(&codec, m.first, m.second.data(), static_cast<unsigned>(m.second.size()));
    }
    write_rows(codec, from, line.data());
    jpeg_finish_compress(&codec);
  });
  if (!ok) return refuse_logged(error, kNoMemory, errors.text), Bytes();
  return std::move(sink.bytes);
}

}  // namespace morvessa
