// The picture of a window that shows its image smaller than it is: averaged, and kept so that painting again is a plain
// copy. Enlarged images need none.
#pragma once
#include <QImage>
#include <QRect>

#include "app/base/new_image.h"

class QPainter;

class DisplayCopy {
 public:
  void drop() { pixels_ = QImage(); }  // the image has changed

  // place: the whole zoomed picture in the window; dirty: what to paint; client: what the window shows of it at most.
  void paint(QPainter&, const PackedDib&, Zoom, const QRect& place, const QRect& dirty, const QRect& client);

 private:
  QImage pixels_;
  QRect covers_;  // in zoomed pixels
  Zoom zoom_;
};
