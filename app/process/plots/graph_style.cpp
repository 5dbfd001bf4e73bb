#include "app/process/plots/graph_style.h"

#include <QPainter>

namespace {

bool is_dark(const QColor& colour) {
  return qGray(colour.rgb()) < 128;
}

}  // namespace

QColor ink_on(const QColor& background, float opacity) {
  QColor ink = is_dark(background) ? Qt::white : Qt::black;
  ink.setAlphaF(opacity);
  return ink;
}

QColor channel_colour(Channel channel, const QColor& background) {
  // Pure green is hardly visible on white, and pure blue on black.
  constexpr QRgb kOnLight[] = {0x000000, 0xE00000, 0x00A000, 0x0000FF};
  constexpr QRgb kOnDark[] = {0xFFFFFF, 0xFF5A5A, 0x46DC46, 0x6E9BFF};
  return QColor((is_dark(background) ? kOnDark : kOnLight)[channel]);
}

void draw_curve(QPainter& painter, const QPolygonF& points, const QColor& colour, double width) {
  // The curve is drawn in pieces, since filling the outline of one wide, jagged line takes seconds.
  QList<QLineF> pieces;
  pieces.reserve(points.size());
  for (qsizetype i = 1; i < points.size(); ++i) pieces.append({points[i - 1], points[i]});
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(colour, width));
  painter.drawLines(pieces);
  painter.restore();
}

void draw_label(QPainter& painter, QPointF at, Qt::Alignment alignment, const QString& text) {
  painter.drawText(QRectF(at, QSizeF(0, 0)), static_cast<int>(alignment) | Qt::TextDontClip | Qt::TextSingleLine, text);
}
