// Finished images on their way to the caller's buffer, in the bits per pixel and row pitch that the caller wants.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "camlib/include/izentrix.h"
#include "camlib/isp/isp.h"
#include "platform/memory.h"

// An image of the library. Raw: the sensor's samples, rows without padding; else as its format says.
struct CameraImage {
  platform::BigBlock block;
  size_t capacity = 0;  // bytes of it
  int32_t width = 0, height = 0;
  int32_t told_width = 0;  // of the size or region; raw images may be wider
  uint8_t depth = 8;       // of its samples, where the format has 16 bits for them
  bool raw = false;
  IspFormat format = IspFormat::Rgb24;
  Taken taken{};

  bool reserve(size_t bytes);  // keeps a block that is large enough; false: no memory
  std::span<uint8_t> room() const { return {block.get(), capacity}; }
  size_t row_bytes() const { return raw ? size_t(width) * (depth > 8 ? 2 : 1) : isp_row_bytes(format, width); }
  size_t bytes() const { return row_bytes() * size_t(height); }
};

bool can_pull(IspFormat format, int bits);  // what a caller may ask of a format
// pitch 0: rows without padding, as wide as the caller was told.
// E_INVALIDARG: not these bits; E_OUTOFMEMORY: the pitch is below a row.
HRESULT check_copy(const CameraImage& from, int bits, int pitch);
// After that check. mono: of a monochrome camera, whose colours are all alike.
void copy_picture(const CameraImage& from, bool mono, void* to, int bits, int pitch);
