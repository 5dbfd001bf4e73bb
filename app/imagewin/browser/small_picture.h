// Small copies of open images.
#pragma once
#include <QImage>
#include <QSizeF>

class PackedDib;

// The whole image with its proportions kept, at most as large as `room` and never larger than it is. Null without
// memory.
QImage small_picture(const PackedDib&, QSizeF room);
