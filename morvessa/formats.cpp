#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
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

constexpr FormatInfo kFormats[] = {
    {kFormatBmp, "bmp", "ids_format_bmp", true, 0, INT32_MAX},
    {kFormatJpeg, "jpg", "ids_format_jpg", true, 65000, 65500},
    {kFormatPng, "png", "ids_format_png", true, INT32_MAX, INT32_MAX},
    {kFormatTiff, "tif", "ids_format_tif", true, INT32_MAX, INT32_MAX},
    {kFormatDng, "dng", "ids_format_dng", false, 0, INT32_MAX},
};

constexpr struct {
  const char* extension;
  FormatId id;
  Encoder encode;
  bool pictures, raw;  // what it takes
} kWriters[] = {
    {"bmp", kFormatBmp, encode_bmp, true, false},    {"jpg", kFormatJpeg, encode_jpeg, true, false},
    {"jpeg", kFormatJpeg, encode_jpeg, true, false}, {"jpe", kFormatJpeg, encode_jpeg, true, false},
    {"png", kFormatPng, encode_png, true, false},    {"tif", kFormatTiff, encode_tiff, true, false},
    {"tiff", kFormatTiff, encode_tiff, true, false}, {"dng", kFormatDng, encode_dng, false, true},
    {"fit", kFormatNone, encode_fits, true, true},   {"fits", kFormatNone, encode_fits, true, true},
    {"fts", kFormatNone, encode_fits, true, true},   {"zqf", kFormatNone, encode_container, true, false},
};

constexpr struct {
  std::string_view start;
  FileKind kind;
  Decoder decode;
} kReaders[] = {
    {"\x89ZQF\r\n\x1A\n", FileKind::Container, decode_container},
    {"\x89PNG\r\n\x1A\n", FileKind::Common, decode_png},
    {"\xFF\xD8\xFF", FileKind::Common, decode_jpeg},
    {{"II*\0", 4}, FileKind::Common, decode_tiff},
    {{"MM\0*", 4}, FileKind::Common, decode_tiff},
    {{"II+\0", 4}, FileKind::Common, decode_tiff},  // above 4 GB
    {{"MM\0+", 4}, FileKind::Common, decode_tiff},
    {"BM", FileKind::Common, decode_bmp},
    {"SIMPLE  =", FileKind::Fits, decode_fits},
    {kSerSignature, FileKind::Ser, nullptr},  // read in pieces
};
constexpr size_t kLongestStart = kSerSignature.size();

const auto* reader_of(std::span<const uint8_t> bytes) {
  const auto* row = std::find_if(std::begin(kReaders), std::end(kReaders), [&](const auto& reader) {
    return bytes.size() >= reader.start.size() && memcmp(bytes.data(), reader.start.data(), reader.start.size()) == 0;
  });
  return row == std::end(kReaders) ? nullptr : row;
}

std::string_view without_dot(std::string_view extension) {
  if (extension.starts_with('.')) extension.remove_prefix(1);
  return extension;
}

// The text behind the last dot of the file's name.
std::string_view extension_of(std::string_view path) {
  const size_t dot = path.find_last_of("./");
  return dot == path.npos || path[dot] == '/' ? std::string_view() : path.substr(dot + 1);
}

// The codecs' own objects report a lack of memory by exception; nothing of that leaves this library.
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

// Every way from a path to a picture. `most`: bytes of memory that it may take.
bool load(const std::string& path, ImageFile& file, std::string& error, const Want& want, uint64_t most) {
  return with_memory(error, [&] {
    if (Morvessa_Kind(path) == FileKind::Ser) return first_frame(path, file, error, want);
    const auto bytes = platform::read_file(path, most, &error);
    if (!bytes) return false;
    if (want.side > 0) {
      ImageShape shape;
      if (!decode(*bytes, file, error, {&shape})) return false;
      const uint64_t pixels = static_cast<uint64_t>(shape.width) * static_cast<uint64_t>(shape.height);
      if (pixels > most / 8) return refuse(error, kNoMemory);
    }
    return decode(*bytes, file, error, want);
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

FormatId Morvessa_ExtFmt(std::string_view extension) {
  for (const auto& writer : kWriters) {
    if (platform::same_text(without_dot(extension), writer.extension)) return writer.id;
  }
  return kFormatNone;
}

FileKind Morvessa_Kind(const std::string& path) {
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (file < 0) return FileKind::None;
  uint8_t start[kLongestStart];
  struct stat info;
  const ssize_t size = fstat(file, &info) == 0 && S_ISREG(info.st_mode) ? read(file, start, sizeof start) : 0;
  close(file);
  const auto* reader = reader_of({start, static_cast<size_t>(std::max<ssize_t>(size, 0))});
  return reader ? reader->kind : FileKind::None;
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
  // Thumbnails are made unasked, several at once: no file may take much of the machine for one.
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
  const auto* writer = std::find_if(std::begin(kWriters), std::end(kWriters), [&](const auto& w) {
    return platform::same_text(extension_of(path), w.extension);
  });
  if (!file.image) return refuse(error, "ids_file_nopicture");
  if (writer == std::end(kWriters)) return refuse(error, "ids_file_unwritable");
  if (!(file.image.raw() ? writer->raw : writer->pictures)) return refuse(error, file.image.raw() ? kNotRaw : kRawOnly);
  if (const FormatInfo* format = Morvessa_GetFmtInfo(writer->id)) {
    if (file.layers.size() > format->layer_limit) return refuse(error, kNoLayers);
    if (std::max(file.image.width(), file.image.height()) > format->side_limit) {
      return refuse(error, "ids_file_toolarge");
    }
  }
  if (writer->encode == encode_fits && !file.layers.empty()) return refuse(error, kNoLayers);
  return with_memory(error, [&] {
    const Bytes bytes = writer->encode(file, options, error);
    return !bytes.empty() && platform::write_file(path, bytes, &error);
  });
}
