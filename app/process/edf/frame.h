// One source image as the passes see it: laid over the reference and padded to the plane.
#pragma once
#include "app/process/edf/geometry.h"
#include "platform/packed_dib.h"

// Where a pixel of the result lies in a source image, both counted from the image's first stored pixel.
struct EdfPlace {
  double xx = 1, xy = 0, x0 = 0;  // x = xx * X + xy * Y + x0
  double yx = 0, yy = 1, y0 = 0;
  bool operator==(const EdfPlace&) const = default;
};

class EdfFrame {
 public:
  // image: 24 bits, of the geometry's size.
  EdfFrame(const EdfGeometry& geometry, PackedDib image, const EdfPlace& place = {});
  // Row y of the plane: blue, green and red of each pixel. Any thread.
  void row(int y, uint8_t* bgr) const;

 private:
  const EdfGeometry& geometry_;
  const PackedDib image_;
  const DibView view_;
  const EdfPlace place_;
};
