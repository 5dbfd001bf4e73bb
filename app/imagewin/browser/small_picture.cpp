#include "app/imagewin/browser/small_picture.h"

#include <algorithm>

#include "platform/packed_dib.h"
#include "ui/render.h"
#include "ui/shrink.h"

QImage small_picture(const PackedDib& image, QSizeF room) {
  if (!image) return {};
  const double ratio = std::min(room.width() / image.width(), room.height() / image.height());
  if (ratio >= 1) return ui::to_qimage(image);
  const QSize size(std::max(1, static_cast<int>(image.width() * ratio)),
                   std::max(1, static_cast<int>(image.height() * ratio)));
  const bool wide = image.width() > image.height();
  QImage small;
  if (!ui::shrink(image.view(), wide ? size.width() : size.height(), wide ? image.width() : image.height(),
                  QRect({}, size), small))
    return {};
  return small;
}
