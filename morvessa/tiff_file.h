// A TIFF file in memory, opened by the library: what the readers of TIFF and DNG and the writer share.
#pragma once
#include <tiffio.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "morvessa/codecs.h"

namespace morvessa::tiff_file {

// A file in memory, as the library reads or writes it.
struct Memory {
  std::span<const uint8_t> in;
  Bytes out;
  bool writes = false;
  uint64_t at = 0;
  std::string error;   // in the library's words
  bool ended = false;  // it asked for more than there is

  uint64_t size() const { return writes ? out.size() : in.size(); }
};

struct Tiff {
  Tiff(Memory& memory, const char* mode);
  ~Tiff() { close(); }
  void close();
  TIFF* handle = nullptr;  // null: it could not be opened
};

struct SampleForm {
  int width = 0, height = 0;
  uint16_t bits = 1, samples = 1, format = SAMPLEFORMAT_UINT, planes = PLANARCONFIG_CONTIG, photometric = 0,
           orientation = ORIENTATION_TOPLEFT, compression = COMPRESSION_NONE;
};
bool read_layout(TIFF*, SampleForm&);  // of the current directory

// Calls `take` for every stretch of a row, y from the top. False: a part is missing or damaged.
using TakeStretch = std::function<void(int y, int x, int count, const uint8_t* samples)>;
bool each_stretch(TIFF*, const SampleForm&, const TakeStretch& take, uint16_t plane = 0);

// The raw frame of a DNG file. False without an `error`: the library refused it.
bool is_dng(TIFF*, const SampleForm&);
bool read_dng(TIFF*, SampleForm, ImageFile&, std::string& error, const Want&);

}  // namespace morvessa::tiff_file
