// Makes small copies of open images.
#pragma once
#include <QImage>
#include <QSizeF>

class PackedDib;

// Returns the whole image with its proportions, at most as large as `room` and never enlarged. Returns null if there is
// no memory.
QImage small_picture(const PackedDib&, QSizeF room);
