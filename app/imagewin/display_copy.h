// A shrunk copy of a window's image, for showing the image reduced. The copy is kept, so that painting again is fast.
// An image that is shown in its own size or enlarged needs no copy.
#pragma once
#include <QImage>
#include <QRect>

#include "app/base/new_image.h"

class QPainter;

class DisplayCopy {
 public:
  void drop() { pixels_ = QImage(); }  // call this when the image has changed

  // `place` is the place of the whole zoomed picture in the window, `dirty` the area to paint, `client` the window's
  // area.
  void paint(QPainter&, const PackedDib&, Zoom, const QRect& place, const QRect& dirty, const QRect& client);

 private:
  QImage pixels_;
  QRect covers_;  // the part of the shrunk image that pixels_ contains
  Zoom zoom_;
};
