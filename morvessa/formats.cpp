// The functions of morvessa.h for whole files, and the tables of file types with each type's codec.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <new>

#include "lintavo/lintavo.h"
#include "morvessa/codecs.h"
#include "morvessa/pixels.h"
#include "morvessa/ser.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/memory.h"
#include "platform/text.h"

namespace morvessa {
namespace {

// All facts about the types of image files. Filters, lists and checks of the application use this table.
constexpr auto kFormats = std::to_array<FormatInfo>({
    {kFormatContainer, "zqf", "ids_format_zqf", kMicroscope, kMicroscope, kNoMode, UINT32_MAX, INT32_MAX},
    {kFormatBmp, "bmp", "ids_format_bmp", kBothModes, kBothModes, kNoMode, 0, INT32_MAX},
    {kFormatJpeg, "jpg;jpeg;jpe", "ids_format_jpg", kBothModes, kBothModes, kNoMode, 65000, 65500},
    {kFormatPng, "png", "ids_format_png", kBothModes, kBothModes, kNoMode, INT32_MAX, INT32_MAX},
    {kFormatTiff, "tif;tiff", "ids_format_tif", kBothModes, kBothModes, kNoMode, INT32_MAX, INT32_MAX},
    {kFormatDng, "dng", "ids_format_dng", kBothModes, kNoMode, kMicroscope, 0, INT32_MAX},
    {kFormatFits, "fit;fits;fts", "ids_format_fit", kAstronomy, kAstronomy, kAstronomy, 0, INT32_MAX},
    {kFormatSer, "ser", "ids_format_ser", kBothModes, kNoMode, kNoMode, 0, INT32_MAX},
});

constexpr struct {
  FormatId id;
  Encoder encode;
} kWriters[] = {
    {kFormatContainer, encode_container}, {kFormatBmp, encode_bmp},
    {kFormatJpeg, encode_jpeg},           {kFormatPng, encode_png},
    {kFormatTiff, encode_tiff},           {kFormatDng, encode_dng},
    {kFormatFits, encode_fits},
};

constexpr struct {
  std::string_view start;
  FormatId id;
  Decoder decode;
} kReaders[] = {
    {"\x89ZQF\r\n\x1A\n", kFormatContainer, decode_container},
    {"\x89PNG\r\n\x1A\n", kFormatPng, decode_png},
    {"\xFF\xD8\xFF", kFormatJpeg, decode_jpeg},
    {{"II*\0", 4}, kFormatTiff, decode_tiff},
    {{"MM\0*", 4}, kFormatTiff, decode_tiff},
    {{"II+\0", 4}, kFormatTiff, decode_tiff},  // TIFF files above 4 GB begin like this
    {{"MM\0+", 4}, kFormatTiff, decode_tiff},
    {"BM", kFormatBmp, decode_bmp},
    {"SIMPLE  =", kFormatFits, decode_fits},
    {kSerSignature, kFormatSer, nullptr},  // SerReader reads such files in pieces
};
constexpr size_t kLongestStart = kSerSignature.size();

const auto* reader_of(std::span<const uint8_t> bytes) {
  const auto* row = std::find_if(std::begin(kReaders), std::end(kReaders), [&](const auto& reader) {
    return bytes.size() >= reader.start.size() && memcmp(bytes.data(), reader.start.data(), reader.start.size()) == 0;
  });
  return row == std::end(kReaders) ? nullptr : row;
}

// Returns the text after the last dot of the file's name.
std::string_view extension_of(std::string_view path) {
  const size_t dot = path.find_last_of("./");
  return dot == path.npos || path[dot] == '/' ? std::string_view() : path.substr(dot + 1);
}

// Calls f. Returns false if there is too little memory: the codecs' own objects then throw an exception, which must not
// leave this library.
template <class F>
bool with_memory(std::string& error, F f) {
  try {
    return f();
  } catch (const std::bad_alloc&) {
    return refuse(error, kNoMemory);
  } catch (const std::length_error&) {
    return refuse(error, kNoMemory);
  }
}

bool decode(std::span<const uint8_t> bytes, ImageFile& file, std::string& error, const Want& want) {
  const auto* reader = reader_of(bytes);
  if (!reader || !reader->decode) return refuse(error, kUnknownKind);
  ImageFile found;
  if (!reader->decode(bytes, found, error, want)) return false;
  // If the scale is known, the file's resolution only repeats it (see resolution_to_write). It isn't meant for printing
  // then, so the image gets no resolution.
  if (found.calibration > 0) found.image.set_resolution({});
  file = std::move(found);
  return true;
}

bool first_frame(const std::string& path, ImageFile& file, std::string& error, const Want& want) {
  SerReader reader;
  if (!reader.open(path, error)) return false;
  if (want.shape) {
    *want.shape = reader.shape();
    return true;
  }
  ImageFile found;
  found.image = reader.read_at(0);
  found.info = reader.info();
  found.holds_more = true;
  if (!found.image) return refuse(error, kNoMemory);
  file = std::move(found);
  return true;
}

// Reads from the file at this path what `want` asks for. `most` is the greatest number of bytes for the file and, for a
// thumbnail, also for the picture that is decoded from it.
bool load(const std::string& path, ImageFile& file, std::string& error, const Want& want, uint64_t most) {
  return with_memory(error, [&] {
    if (Morvessa_Kind(path) == kFormatSer) return first_frame(path, file, error, want);
    const auto block = platform::read_large_file(path, most, &error);
    if (!block) return false;
    const std::span<const uint8_t> bytes = block->bytes();
    if (want.side > 0) {
      ImageShape shape;
      if (!decode(bytes, file, error, {&shape})) return false;
      const uint64_t pixels = static_cast<uint64_t>(shape.width) * static_cast<uint64_t>(shape.height);
      if (pixels > most / 8) return refuse(error, kNoMemory);
    }
    return decode(bytes, file, error, want);
  });
}

}  // namespace

bool refuse(std::string& error, const char* key) {
  error = lintavo_string(key).toStdString();
  return false;
}

bool refuse_errno(std::string& error, int code) {
  error = platform::error_text(code);
  return false;
}

bool refuse_logged(std::string& error, const char* key, std::string_view library_text) {
  if (!library_text.empty()) platform::log_line(2, "morvessa: " + std::string(library_text));
  return refuse(error, key);
}

}  // namespace morvessa

using namespace morvessa;

std::span<const FormatInfo> Morvessa_FmtInfo() {
  return kFormats;
}

const FormatInfo* Morvessa_GetFmtInfo(FormatId id) {
  const auto* row =
      std::find_if(std::begin(kFormats), std::end(kFormats), [&](const FormatInfo& f) { return f.id == id; });
  return row == std::end(kFormats) ? nullptr : row;
}

std::string FormatInfo::extension() const {
  const std::string_view all = extensions;
  return std::string(all.substr(0, all.find(';')));
}

FormatId Morvessa_ExtFmt(std::string_view extension) {
  if (extension.starts_with('.')) extension.remove_prefix(1);
  if (extension.empty() || extension.find(';') != extension.npos) return kFormatNone;
  const std::string one = ';' + platform::lower_case(extension) + ';';
  for (const FormatInfo& format : kFormats) {
    if ((';' + std::string(format.extensions) + ';').find(one) != one.npos) return format.id;
  }
  return kFormatNone;
}

FormatId Morvessa_Kind(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (file < 0) return kFormatNone;
  uint8_t start[kLongestStart];
  struct stat info;
  const ssize_t size = fstat(file, &info) == 0 && S_ISREG(info.st_mode) ? read(file, start, sizeof start) : 0;
  close(file);
  const auto* reader = reader_of({start, static_cast<size_t>(std::max<ssize_t>(size, 0))});
  return reader ? reader->id : kFormatNone;
}

bool Morvessa_Open(const std::string& path, ImageFile& file, std::string& error) {
  return load(path, file, error, {}, platform::memory_available());
}

bool Morvessa_OpenMemory(std::span<const uint8_t> bytes, ImageFile& file, std::string& error) {
  return with_memory(error, [&] { return decode(bytes, file, error, {}); });
}

bool Morvessa_Shape(const std::string& path, ImageShape& shape) {
  ImageFile file;
  ImageShape found;
  std::string error;
  if (!load(path, file, error, {&found}, platform::memory_available())) return false;
  shape = found;
  return true;
}

PackedDib Morvessa_Thumbnail(const std::string& path, int side) {
  // Several thumbnails are made at a time, and the user hasn't asked for them. So a single file may take only a quarter
  // of the free memory.
  ImageFile file;
  std::string error;
  if (side < 1 || !load(path, file, error, {nullptr, side}, platform::memory_available() / 4)) return {};
  PackedDib small;
  with_memory(error, [&] {
    small = reduce(file.image, side);
    return true;
  });
  return small;
}

bool Morvessa_Save(const std::string& path, const ImageFile& file, const SaveOptions& options, std::string& error) {
  if (!file.image) return refuse(error, "ids_file_nopicture");
  const FormatInfo* format = Morvessa_GetFmtInfo(Morvessa_ExtFmt(extension_of(path)));
  const auto* writer =
      std::ranges::find(kWriters, format ? format->id : kFormatNone, [](const auto& w) { return w.id; });
  if (writer == std::end(kWriters)) return refuse(error, "ids_file_unwritable");
  const bool raw = file.image.raw();
  if (!(raw ? format->saves_raw : format->saves)) return refuse(error, raw ? kNotRaw : kRawOnly);
  if (file.layers.size() > format->layer_limit) return refuse(error, kNoLayers);
  if (std::max(file.image.width(), file.image.height()) > format->side_limit) return refuse(error, "ids_file_toolarge");
  return with_memory(error, [&] {
    const Bytes bytes = writer->encode(file, options, error);
    return !bytes.empty() && platform::write_file(path, bytes, &error);
  });
}
