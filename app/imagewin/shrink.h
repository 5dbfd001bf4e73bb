// Averages an image to a smaller size, fast enough for every repaint after a change.
#pragma once
#include <QImage>
#include <QRect>

#include "app/base/new_image.h"

// `part` of the picture at a zoom below 100 %, in zoomed pixels: each is the mean of the area that it covers, down to 1
// % to within one level. Any depth, 32 bits out. Null without memory.
QImage shrink(const PackedDib&, Zoom, const QRect& part);
