#include "morvessa/tiff_file.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "platform/memory.h"

namespace morvessa::tiff_file {
namespace {

Memory& memory_of(thandle_t handle) {
  return *static_cast<Memory*>(handle);
}

tmsize_t read_bytes(thandle_t handle, void* to, tmsize_t size) {
  Memory& m = memory_of(handle);
  m.ended |= m.at >= m.size() || static_cast<uint64_t>(size) > m.size() - m.at;
  if (m.at >= m.size()) return 0;
  const auto n = static_cast<size_t>(std::min(m.size() - m.at, static_cast<uint64_t>(std::max<tmsize_t>(size, 0))));
  memcpy(to, (m.writes ? m.out.data() : m.in.data()) + m.at, n);
  m.at += n;
  return static_cast<tmsize_t>(n);
}

tmsize_t write_bytes(thandle_t handle, void* from, tmsize_t size) {
  Memory& m = memory_of(handle);
  const uint64_t end = m.at + static_cast<uint64_t>(size);
  try {
    if (end > m.out.size()) m.out.resize(end);
  } catch (const std::bad_alloc&) {
    return 0;
  }
  memcpy(m.out.data() + m.at, from, static_cast<size_t>(size));
  m.at = end;
  return size;
}

uint64_t seek(thandle_t handle, uint64_t offset, int from) {
  Memory& m = memory_of(handle);
  return m.at = offset + (from == SEEK_CUR ? m.at : from == SEEK_END ? m.size() : 0);
}

int keep_error(TIFF*, void* user, const char*, const char* format, va_list values) {
  std::string& error = static_cast<Memory*>(user)->error;
  char text[200];
  vsnprintf(text, sizeof text, format, values);
  if (error.empty()) error = text;  // the first error is the cause, and later errors are its consequences
  return 1;
}

}  // namespace

Tiff::Tiff(Memory& memory, const char* mode) {
  TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
  if (!options) return;
  TIFFOpenOptionsSetMaxSingleMemAlloc(options, static_cast<tmsize_t>(platform::memory_available() / 4));
  TIFFOpenOptionsSetErrorHandlerExtR(options, keep_error, &memory);
  TIFFOpenOptionsSetWarningHandlerExtR(
      options, [](TIFF*, void*, const char*, const char*, va_list) { return 1; }, nullptr);
  handle = TIFFClientOpenExt(
      "", mode, &memory, read_bytes, write_bytes, seek, [](thandle_t) { return 0; },
      [](thandle_t h) { return memory_of(h).size(); }, nullptr, nullptr, options);
  TIFFOpenOptionsFree(options);
}

void Tiff::close() {
  if (handle) TIFFClose(handle);
  handle = nullptr;
}

bool read_layout(TIFF* tiff, SampleForm& layout) {
  uint32_t width = 0, height = 0;
  TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width);
  TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height);
  if (width < 1 || height < 1 || width > INT32_MAX || height > INT32_MAX) return false;
  layout.width = static_cast<int>(width);
  layout.height = static_cast<int>(height);
  TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &layout.bits);
  TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &layout.samples);
  TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLEFORMAT, &layout.format);
  TIFFGetFieldDefaulted(tiff, TIFFTAG_PLANARCONFIG, &layout.planes);
  TIFFGetFieldDefaulted(tiff, TIFFTAG_ORIENTATION, &layout.orientation);
  TIFFGetFieldDefaulted(tiff, TIFFTAG_COMPRESSION, &layout.compression);
  return TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &layout.photometric) == 1;
}

bool each_stretch(TIFF* tiff, const SampleForm& layout, const TakeStretch& take, uint16_t plane) {
  const bool tiled = TIFFIsTiled(tiff);
  const tmsize_t size = tiled ? TIFFTileSize(tiff) : TIFFScanlineSize(tiff);
  if (size <= 0 || static_cast<uint64_t>(size) > platform::memory_available() / 4) return false;
  const platform::BigBlock block = platform::big_block(static_cast<size_t>(size));
  if (!block) return false;
  if (!tiled) {
    for (int y = 0; y < layout.height; ++y) {
      if (TIFFReadScanline(tiff, block.get(), static_cast<uint32_t>(y), plane) != 1) return false;
      take(y, 0, layout.width, block.get());
    }
    return true;
  }
  uint32_t tile_width = 0, tile_height = 0;
  TIFFGetField(tiff, TIFFTAG_TILEWIDTH, &tile_width);
  TIFFGetField(tiff, TIFFTAG_TILELENGTH, &tile_height);
  const tmsize_t row_size = TIFFTileRowSize(tiff);
  if (tile_width < 1 || tile_height < 1 || row_size <= 0 || row_size > size / static_cast<tmsize_t>(tile_height)) {
    return false;
  }
  for (int64_t top = 0; top < layout.height; top += tile_height) {
    for (int64_t left = 0; left < layout.width; left += tile_width) {
      const uint32_t tile = TIFFComputeTile(tiff, static_cast<uint32_t>(left), static_cast<uint32_t>(top), 0, plane);
      if (TIFFReadEncodedTile(tiff, tile, block.get(), size) != size) return false;
      const auto count = static_cast<int>(std::min<int64_t>(tile_width, layout.width - left));
      const int64_t end = std::min<int64_t>(layout.height, top + tile_height);
      for (int64_t y = top; y < end; ++y) {
        take(static_cast<int>(y), static_cast<int>(left), count, block.get() + row_size * (y - top));
      }
    }
  }
  return true;
}

}  // namespace morvessa::tiff_file
