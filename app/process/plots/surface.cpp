#include "app/process/plots/surface.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "app/process/plots/graph_style.h"
#include "lintavo/lintavo.h"

CSurface::CSurface(const PackedDib& image, QWidget* parent)
    : QWidget(parent), relief_(image), image_size_(image.width(), image.height()) {
  setAttribute(Qt::WA_OpaquePaintEvent);
  setCursor(Qt::OpenHandCursor);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

void CSurface::set_colours(std::vector<ColorRef> colours) {
  colours_ = std::move(colours);
  update();
}

void CSurface::set_background(const QColor& colour) {
  background_ = colour;
  update();
}

void CSurface::set_scale(float scale) {
  view_.scale = scale;
  set_offset(-scale / 2);
}

void CSurface::set_offset(float offset) {
  view_.offset = offset;
  update();
}

void CSurface::mousePressEvent(QMouseEvent* event) {
  pointer_ = event->position();
}

void CSurface::mouseMoveEvent(QMouseEvent* event) {
  constexpr double kPixelsPerDegree = 5;
  const QPointF turn = (pointer_ - event->position()) / kPixelsPerDegree;
  pointer_ = event->position();
  if (!(event->buttons() & Qt::LeftButton)) return;
  view_.y_rotation += turn.x();
  view_.x_rotation += turn.y();
  update();
}

// Draws the outline of the relief's ground, and writes the image's width and height at its two front edges. At its
// leftmost corner, draws a scale for the heights of the relief.
void CSurface::draw_axes(QPainter& painter) const {
  const ReliefProjection project(view_, size());
  const auto at = [&](float x, float z, float height = 0) {
    const auto p = project(x, view_.offset + height * view_.scale, z);
    return QPointF(p.x, p.y);
  };
  const QPolygonF ground({at(-0.5f, -0.5f), at(0.5f, -0.5f), at(0.5f, 0.5f), at(-0.5f, 0.5f)});
  const QPointF foot = *std::ranges::min_element(ground, {}, &QPointF::x);
  const QPointF head = foot + at(0, 0, static_cast<float>(levels() - 1) / static_cast<float>(levels())) - at(0, 0);
  painter.setPen(ink_on(background_, 0.55f));
  painter.drawPolygon(ground);
  painter.drawLine(foot, head);

  painter.setPen(ink_on(background_, 0.9f));
  draw_label(painter, foot - QPointF(6, 0), Qt::AlignRight | Qt::AlignVCenter, "0");
  if (std::abs(head.y() - foot.y()) > fontMetrics().height())
    draw_label(painter, head - QPointF(6, 0), Qt::AlignRight | Qt::AlignVCenter, QString::number(levels() - 1));
  const auto name_side = [&](QPointF one, QPointF other, const QString& text) {
    const QPointF place = one.y() > other.y() ? one : other;
    draw_label(painter, place, Qt::AlignTop | (place.x() < width() / 2.0 ? Qt::AlignRight : Qt::AlignLeft), text);
  };
  name_side(at(0, -0.54f), at(0, 0.54f), format_text(lintavo_string("ids_surface_width"), image_size_.width()));
  name_side(at(-0.54f, 0), at(0.54f, 0), format_text(lintavo_string("ids_surface_height"), image_size_.height()));
}

void CSurface::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), background_);
  painter.setRenderHint(QPainter::Antialiasing);
  draw_axes(painter);
  QImage picture = draw_relief(relief_, view_, colours_, size() * devicePixelRatioF());
  picture.setDevicePixelRatio(devicePixelRatioF());
  painter.drawImage(0, 0, picture);
}
