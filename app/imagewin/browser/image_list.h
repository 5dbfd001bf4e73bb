// Lists of open images, as dialogs offer them and jobs take them.
#pragma once
#include <QString>

#include "platform/packed_dib.h"

struct ImageListEntry {
  QString title;  // file name or number
  PackedDib image;
  bool calibrated = false;  // the image's resolution is its scale
};
