// Converts decoded pictures to 24 bits: blue, green, red.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "media/owned.h"
#include "platform/types.h"

namespace media {

// An object of this class keeps what it has prepared for a picture, and uses it again for the next picture of the same
// kind.
class BgrConverter {
 public:
  enum Quality {
    kFast,  // is for video: neighbouring pixels may share their colour
    kFine
  };
  explicit BgrConverter(Quality quality) : quality_(quality) {}

  // Returns how many bytes kFast needs for a row; kFine needs them, too, if the pitch is negative. With less room, the
  // last columns stay unwritten or get into the next row.
  static constexpr ptrdiff_t room(int width) { return (ptrdiff_t{width} + 15) / 16 * 48; }

  // Converts a picture. Row y, counted from the top, is written at to + y * pitch; the pitch may be negative. The
  // picture itself names its colour matrix and the range of its values. Calls rows_ready(first, end) for each band of
  // rows while the band is in the processor's cache. Returns false if the format can't be converted.
  template <class F>
  bool convert(const AVFrame& picture, uint8_t* to, ptrdiff_t pitch, F&& rows_ready) {
    const int band = prepare(picture, {picture.width, picture.height});
    int ready = 0;
    for (int y = 0; band && y < picture.height; y += band) {
      const int more = convert_band(picture, y, std::min(band, picture.height - y), to, pitch);
      if (more < 0) return false;
      rows_ready(ready, ready + more);
      ready += more;
    }
    return band && ready == picture.height;
  }
  bool convert(const AVFrame& picture, uint8_t* to, ptrdiff_t pitch) {
    return convert(picture, to, pitch, [](int, int) {});
  }
  // Converts the picture to another size.
  bool convert(const AVFrame& picture, Point32 size, uint8_t* to, ptrdiff_t pitch) {
    return prepare(picture, size) && convert_band(picture, 0, picture.height, to, pitch) == size.y;
  }

 private:
  struct Kind {
    int width = 0, height = 0;
    Point32 size;  // the size of the converted picture
    AVPixelFormat format = AV_PIX_FMT_NONE;
    AVColorSpace matrix = AVCOL_SPC_UNSPECIFIED;
    AVColorRange range = AVCOL_RANGE_UNSPECIFIED;
    bool operator==(const Kind&) const = default;
  };
  // Returns how many rows a band has, or 0 if the format can't be converted.
  int prepare(const AVFrame& picture, Point32 size);
  // Returns how many rows were written, or a negative number on failure.
  int convert_band(const AVFrame& picture, int y, int rows, uint8_t* to, ptrdiff_t pitch);

  const Quality quality_;
  Kind kind_;
  Owned<SwsContext> scaler_;
};

}  // namespace media
