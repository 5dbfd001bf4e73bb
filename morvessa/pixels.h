// Rows of pictures on their way into and out of files.
#pragma once
#include <cstdint>
#include <cstring>

#include "morvessa/morvessa.h"

namespace morvessa {

bool grey_table(const DibView& image);  // 1, 4 or 8 bits, and its table is the plain grey ramp
// The entries in use, and as many more as its pixels name: other programs refuse an index behind the table.
int colours_to_write(const DibView& image);
void bgr_row(const DibView& image, int y, uint8_t* to);  // a row of any depth as 3 bytes a pixel; bits above 24 never
void swap_row(const uint8_t* from, uint8_t* to, int width);  // blue, green, red <-> red, green, blue
// The value over white: files with transparency.
constexpr uint8_t over_white(unsigned value, unsigned alpha) {
  return static_cast<uint8_t>((value * alpha + 255 * (255 - alpha) + 127) / 255);
}
// The image with zeros in the padding of its rows, so that equal pictures make equal files and no memory leaks into
// one.
PackedDib with_clean_padding(const PackedDib& image);
// A picture whose first row was taken for the top one, as its orientation (1..8, as TIFF and EXIF count) says; raw
// frames, too. False: no memory.
bool set_upright(PackedDib& image, int orientation);
constexpr bool on_its_side(int orientation) {
  return orientation >= 5;  // width and height change places
}
// The places of an upright picture's pixels in one of this orientation; all count from the top.
struct Upright {
  Upright(const DibView& lying, int orientation)
      : sideways(on_its_side(orientation)),
        from_right((orientation - 1) % 4 == 1 || (orientation - 1) % 4 == 2),
        from_bottom((orientation - 1) % 4 >= 2),
        width(sideways ? lying.height : lying.width),
        height(sideways ? lying.width : lying.height) {}
  Point32 operator()(int x, int y) const {
    const int u = from_right ? width - 1 - x : x, v = from_bottom ? height - 1 - y : y;
    return sideways ? Point32{v, u} : Point32{u, v};
  }
  bool sideways, from_right, from_bottom;
  int width, height;  // of the upright picture
};
// The same for a raw frame in pieces: the colours of its mosaic, and its samples in row y from the top.
uint32_t upright_fourcc(const DibView& frame, uint32_t fourcc, int orientation);
void upright_row(const DibView& frame, int orientation, int y, uint8_t* to);
// The longer side gets `side` pixels by averaging, smaller pictures keep their size; 24 bits. Null: no memory.
PackedDib reduce(const PackedDib& image, int side);

// The depth of a picture made of this mosaic: 24 bits when it can be turned into colours, else 8.
int mosaic_bits(uint32_t fourcc, int width, int height);
// For the samples of a file: a raw frame when it can be turned into colours, else a grey picture. Null: no memory.
PackedDib sample_frame(uint32_t fourcc, int width, int height, int depth);
// A sample that fills 16 bits, into a row of it, or of a picture with 24 bits: as grey.
inline void put_sample(const DibEdit& frame, uint8_t* row, int x, unsigned sample) {
  if (frame.bits == 8) {
    row[x] = static_cast<uint8_t>(sample >> 8);
  } else if (frame.bits == 24) {
    memset(row + 3 * x, static_cast<int>(sample >> 8), 3);
  } else {
    row[2 * x] = static_cast<uint8_t>(sample);
    row[2 * x + 1] = static_cast<uint8_t>(sample >> 8);
  }
}
bool develop(PackedDib& image);  // a raw frame becomes a picture; all others stay. False: no memory

}  // namespace morvessa
