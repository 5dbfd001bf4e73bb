// Finds the zoom that shows a whole picture, on the screen and on paper.
#pragma once
#include <QSize>
#include <algorithm>

#include "app/base/new_image.h"

// Returns the largest zoom at which the picture fits into the room. The zoom is never 0, however small the room is.
inline Zoom fit_zoom(QSize picture, QSize room) {
  const Zoom width{std::max(1, room.width()), picture.width()}, height{std::max(1, room.height()), picture.height()};
  return width.ratio() < height.ratio() ? width : height;
}
