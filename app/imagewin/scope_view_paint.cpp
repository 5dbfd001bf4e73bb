// The functions of CScopeView that paint on the screen, on paper and into exported images.
#include <QPaintEvent>
#include <QPainter>

#include "app/imagewin/dib_image.h"
#include "app/imagewin/save_image.h"
#include "app/imagewin/scope_view_private.h"
#include "ui/render.h"
#include "ui/theme.h"

namespace {

// Returns the image in a form that can be printed. A PDF file holds its pictures as JPEG, and silently leaves out a
// picture that is too long for that, such as a panorama.
QImage printable(const PackedDib& image) {
  constexpr int kLongest = 65500;
  const QImage whole = ui::to_qimage(image);
  if (whole.width() <= kLongest && whole.height() <= kLongest) return whole;
  return whole.scaled(whole.size().boundedTo({kLongest, kLongest}), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

}  // namespace

void CScopeView::repaint(QRectF image_area) {
  if (image_area.isNull()) {
    viewport()->update();
  } else {
    // The repainted area is a little larger on each side, since pens and smooth edges reach beyond the given area.
    viewport()->update(map().to_view(image_area.normalized()).toAlignedRect().adjusted(-2, -2, 2, 2));
  }
}

PackedDib CScopeView::export_image(const ExportOptions& options, bool selected) {
  return export_image(take_picture(*this), options, selected);
}

PackedDib CScopeView::export_image(TakenPicture taken, const ExportOptions& options, bool selected) {
  PackedDib& image = taken.image;
  Point32& place = taken.place;
  if (!image) return {};
  if (const auto frame = selection(); selected && frame && d->image) {
    const QRect part = selected_pixels(*frame, picture_size());
    image = ui::from_qimage(image_part(image, part));
    place = {part.x(), part.y()};
  }
  return draw_picture(
      image,
      [&](QPainter& painter, ViewMap map) {
        map.options = options;
        paint_parts(painter, map);
      },
      place);
}

void CScopeView::paint_parts(QPainter& painter, const ViewMap& map) {
  d->each([&](ViewPart& part) {
    painter.save();
    part.paint(painter, map);
    painter.restore();
  });
}

void CScopeView::paint_picture(QPainter& painter, ViewMap map, const QImage& stand_in) {
  map.sent = QRect(QPoint(), picture_size());
  const QRectF place = map.to_view(QRectF(QPointF(), QSizeF(picture_size())));
  painter.save();
  painter.setClipRect(place, Qt::IntersectClip);
  if (d->live) {
    d->live(painter, map);
  } else {
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(place, stand_in.isNull() ? printable(d->image) : stand_in);
  }
  paint_parts(painter, map);
  painter.restore();
}

void CScopeView::paintEvent(QPaintEvent* event) {
  QPainter painter(viewport());
  painter.setClipRect(event->rect());  // tells the parts which area needs painting
  const QRect picture = GetImageRect();
  const QSize size = picture_size();
  // In full screen the background is black, since a bright one would dazzle.
  const QColor around = isWindow() ? Qt::black : ui::theme_back_color();
  for (const QRect& outside : event->region() - picture) painter.fillRect(outside, around);
  if (size.isEmpty()) return;
  const ViewMap map = this->map();
  if (d->live) {
    painter.save();
    painter.setClipRect(picture);
    d->live(painter, map);
    painter.restore();
  } else {
    d->display.paint(painter, d->image, d->zoom, picture, event->rect(), viewport()->rect());
  }
  paint_parts(painter, map);
}
