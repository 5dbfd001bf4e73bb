// A TIFF file in memory, read or written through the functions of tiffio.h. The readers of TIFF and DNG files and the
// TIFF writer use it.
#pragma once
#include <tiffio.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "morvessa/codecs.h"

namespace morvessa::tiff_file {

// A file in memory that the library reads or writes.
struct Memory {
  std::span<const uint8_t> in;
  Bytes out;
  bool writes = false;
  uint64_t at = 0;
  std::string error;   // the library's error message
  bool ended = false;  // whether the library has tried to read beyond the end

  uint64_t size() const { return writes ? out.size() : in.size(); }
};

struct Tiff {
  Tiff(Memory& memory, const char* mode);
  ~Tiff() { close(); }
  void close();
  TIFF* handle = nullptr;  // null if the file could not be opened
};

struct SampleForm {
  int width = 0, height = 0;
  uint16_t bits = 1, samples = 1, format = SAMPLEFORMAT_UINT, planes = PLANARCONFIG_CONTIG, photometric = 0,
           orientation = ORIENTATION_TOPLEFT, compression = COMPRESSION_NONE;
};
bool read_layout(TIFF*, SampleForm&);  // reads the layout of the current directory

// each_stretch calls `take` for every row of the image, or for every row of every tile. `y` counts from the top.
// Returns false if a part of the image is missing or damaged.
using TakeStretch = std::function<void(int y, int x, int count, const uint8_t* samples)>;
bool each_stretch(TIFF*, const SampleForm&, const TakeStretch& take, uint16_t plane = 0);

// is_dng returns whether this is a DNG file with a raw frame, and read_dng reads that frame. If read_dng returns false
// and `error` is empty, the TIFF library couldn't read the file.
bool is_dng(TIFF*, const SampleForm&);
bool read_dng(TIFF*, SampleForm, ImageFile&, std::string& error, const Want&);

}  // namespace morvessa::tiff_file
