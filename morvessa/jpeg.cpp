#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <new>

#include <jpeglib.h>

#include <jerror.h>

#include "morvessa/codecs.h"
#include "morvessa/exif_writer.h"
#include "morvessa/pixels.h"
#include "platform/memory.h"

namespace morvessa {
namespace {

constexpr int kMostScans = 100;  // a small file with many more keeps a processor busy for minutes
constexpr int kExifMarker = JPEG_APP0 + 1, kInfoMarker = JPEG_APP0 + 10;
constexpr char kInfoName[5] = {'Z', 'Q', 'F', 'I', 0}, kLayersName[5] = {'Z', 'Q', 'F', 'L', 0};

struct Errors : jpeg_error_mgr {
  jmp_buf back;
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
  if (code == JWRN_JPEG_EOF || code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE || code == JWRN_ARITH_BAD_CODE) {
    leave(codec);
  }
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

// Runs library calls. An error of the library jumps out of them: f has no objects with destructors. Never inlined, so
// that what f changed is in memory afterwards.
template <class F>
[[gnu::noinline]] bool guarded(Errors& errors, F&& f) {
  if (setjmp(errors.back)) return false;
  f();
  return true;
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

void take_own_data(const jpeg_decompress_struct& codec, ImageFile& file) {
  bool exif = false, own = false;
  for (const auto* marker = codec.marker_list; marker; marker = marker->next) {
    const std::span<const uint8_t> data{marker->data, marker->data_length};
    exif |= marker->marker == kExifMarker;
    if (marker->marker != kInfoMarker || data.size() < sizeof kInfoName) continue;
    const auto content = data.subspan(sizeof kInfoName);
    if (memcmp(data.data(), kInfoName, sizeof kInfoName) == 0) own = true, unpack_info(content, file);
    if (memcmp(data.data(), kLayersName, sizeof kLayersName) == 0) file.layers.assign(content.begin(), content.end());
  }
  file.holds_more = exif && !own;
}

Point32 resolution_of(const jpeg_decompress_struct& codec) {
  const double unit = codec.density_unit == 1 ? 1 / 0.0254 : codec.density_unit == 2 ? 100 : 0;
  return {static_cast<int32_t>(codec.X_density * unit + 0.5), static_cast<int32_t>(codec.Y_density * unit + 0.5)};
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
    const bool early = errors.msg_code == JWRN_JPEG_EOF || errors.msg_code == JERR_INPUT_EOF;
    const bool unknown = errors.msg_code == JERR_BAD_PRECISION || errors.msg_code == JERR_SOF_UNSUPPORTED;
    return refuse_logged(error, early ? kEndsEarly : unknown ? kUnknownKind : kDamaged, errors.text);
  };
  if (!guarded(errors, [&] {
        jpeg_create_decompress(&codec);
        codec.progress = &progress;
        jpeg_mem_src(&codec, bytes.data(), bytes.size());
        jpeg_save_markers(&codec, kInfoMarker, 0xFFFF);
        jpeg_save_markers(&codec, kExifMarker, 1);
        jpeg_read_header(&codec, TRUE);
      })) {
    return fail();
  }
  const bool grey = codec.jpeg_color_space == JCS_GRAYSCALE;
  const bool ink = codec.jpeg_color_space == JCS_CMYK || codec.jpeg_color_space == JCS_YCCK;
  if (want.shape) {
    *want.shape = {static_cast<int>(codec.image_width), static_cast<int>(codec.image_height), grey ? 8 : 24};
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
  if (!guarded(errors, [&] { jpeg_calc_output_dimensions(&codec); })) return fail();
  file.image =
      PackedDib::create(static_cast<int>(codec.output_width), static_cast<int>(codec.output_height), grey ? 8 : 24);
  if (!file.image) return refuse(error, kNoMemory);
  const DibEdit to = file.image.edit();
  Bytes line(ink ? size_t{4} * codec.output_width : 0);
  if (!guarded(errors, [&] {
        jpeg_start_decompress(&codec);
        while (codec.output_scanline < codec.output_height) {
          uint8_t* row = to.row(to.height - 1 - static_cast<int>(codec.output_scanline));
          uint8_t* target = ink ? line.data() : row;
          jpeg_read_scanlines(&codec, &target, 1);
          if (ink) cmyk_row(target, row, to.width, codec.saw_Adobe_marker);
        }
      })) {
    return fail();
  }
  take_own_data(codec, file);
  file.holds_more |= ink;
  file.image.set_resolution(resolution_of(codec));
  return true;
}

Bytes encode_jpeg(const ImageFile& file, const SaveOptions& options, std::string& error) {
  const DibView from = file.image.view();
  const bool grey = from.bits == 8 && grey_table(from);
  if (std::max(from.width, from.height) > JPEG_MAX_DIMENSION) return refuse(error, kNoMemory), Bytes();
  Bytes exif = exif_block(file.info);
  if (!exif.empty()) exif.insert(exif.begin(), {'E', 'x', 'i', 'f', 0, 0});
  Bytes info = pack_info(file), layers = file.layers;
  if (!info.empty()) info.insert(info.begin(), std::begin(kInfoName), std::end(kInfoName));
  if (!layers.empty()) layers.insert(layers.begin(), std::begin(kLayersName), std::end(kLayersName));
  const struct {
    int marker;
    const Bytes& data;
  } markers[] = {{kExifMarker, exif}, {kInfoMarker, info}, {kInfoMarker, layers}};

  Errors errors;
  install(errors);
  Writer codec;
  codec.err = &errors;
  Bytes line(size_t{3} * static_cast<size_t>(from.width));
  Sink sink(size_t{65536} + static_cast<size_t>(from.width) * static_cast<size_t>(from.height) / 2);
  const Point32 resolution = file.image.resolution();
  const bool ok = guarded(errors, [&] {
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
    const auto density = [](int32_t per_metre) { return static_cast<UINT16>((int64_t{per_metre} + 50) / 100); };
    if (resolution.x >= 100 && resolution.y >= 100 && std::max(resolution.x, resolution.y) <= 6553500) {
      codec.density_unit = 2;
      codec.X_density = density(resolution.x);
      codec.Y_density = density(resolution.y);
    }
    jpeg_start_compress(&codec, TRUE);
    for (const auto& m : markers) {
      if (!m.data.empty()) jpeg_write_marker(&codec, m.marker, m.data.data(), static_cast<unsigned>(m.data.size()));
    }
    while (codec.next_scanline < codec.image_height) {
      const int y = from.height - 1 - static_cast<int>(codec.next_scanline);
      auto* row = const_cast<JSAMPROW>(from.row(y));
      if (from.bits != 24 && !grey) {
        bgr_row(from, y, line.data());
        row = line.data();
      }
      jpeg_write_scanlines(&codec, &row, 1);
    }
    jpeg_finish_compress(&codec);
  });
  if (!ok) return refuse_logged(error, kNoMemory, errors.text), Bytes();
  return std::move(sink.bytes);
}

}  // namespace morvessa
