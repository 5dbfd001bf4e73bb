// From a decoded picture to 24 bits: blue, green, red.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "media/owned.h"
#include "platform/types.h"

namespace media {

// Keeps what the next picture of the same kind needs again.
class BgrConverter {
 public:
  enum Quality {
    kFast,  // for video: neighbouring pixels may share their colour
    kFine
  };
  explicit BgrConverter(Quality quality) : quality_(quality) {}

  // Bytes that kFast needs in a row: with less it leaves the last columns unwritten, or writes into the next row. So
  // does kFine if the pitch is negative.
  static constexpr ptrdiff_t room(int width) { return (ptrdiff_t{width} + 15) / 16 * 48; }

  // Row y of the picture, counted from its top, is written at to + y * pitch; the pitch may be negative. Matrix and
  // range of the colours are those that the picture is marked with. Calls rows_ready(first, end) for each band of rows
  // while it is in the processor's cache. False: a format without a conversion.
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
  // In another size.
  bool convert(const AVFrame& picture, Point32 size, uint8_t* to, ptrdiff_t pitch) {
    return prepare(picture, size) && convert_band(picture, 0, picture.height, to, pitch) == size.y;
  }

 private:
  struct Kind {
    int width = 0, height = 0;
    Point32 size;  // of the result
    AVPixelFormat format = AV_PIX_FMT_NONE;
    AVColorSpace matrix = AVCOL_SPC_UNSPECIFIED;
    AVColorRange range = AVCOL_RANGE_UNSPECIFIED;
    bool operator==(const Kind&) const = default;
  };
  int prepare(const AVFrame& picture, Point32 size);  // rows in a band; 0: there is no conversion
  int convert_band(const AVFrame& picture, int y, int rows, uint8_t* to, ptrdiff_t pitch);  // rows written

  const Quality quality_;
  Kind kind_;
  Owned<SwsContext> scaler_;
};

}  // namespace media
