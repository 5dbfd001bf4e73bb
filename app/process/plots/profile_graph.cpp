#include "app/process/plots/profile_graph.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "app/base/ruler_steps.h"
#include "imaging/bitmap/luminance.h"
#include "lintavo/lintavo.h"
#include "platform/math.h"
#include "ui/render.h"

namespace {

constexpr int kMargin = 2, kArrow = 5, kLabelGap = 5;

// Returns the distance between two ticks, in samples or levels; on the screen they are at least `least` pixels apart.
int tick_distance(int pixels, int span, int least) {
  int distance = 10 * ruler_pixel_step(pixels, span);
  while (int64_t{distance} * pixels < int64_t{least} * span) distance *= 2;
  return distance;
}

}  // namespace

int profile_value(ColorRef sample, Channel channel) {
  const int red = red_of(sample), green = green_of(sample), blue = blue_of(sample);
  if (channel == kChannelAll) return bitmap::luma_in_thousandths(blue, green, red) / 1000;
  return channel == kChannelRed ? red : channel == kChannelGreen ? green : blue;
}

CGraphImpl::CGraphImpl(QWidget* parent) : QWidget(parent) {
  setAttribute(Qt::WA_OpaquePaintEvent);
  setMouseTracking(true);
  setFocusPolicy(Qt::ClickFocus);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

void CGraphImpl::SetData(std::vector<ColorRef> samples) {
  if (samples.size() > kMostSamples || samples == samples_) return;
  const bool recount = samples.size() != samples_.size();
  samples_ = std::move(samples);
  if (recount) {
    drag_.reset();
    show_span(Samples, {0, whole(Samples)});
  }
  update();
}

// ---- What is shown

QRect CGraphImpl::plot() const {
  const QFontMetrics font = fontMetrics();
  return rect().adjusted(kMargin + font.horizontalAdvance("255") + 8, kMargin + 2 * kArrow, -kMargin - 2 * kArrow,
                         -kMargin - font.height() - kLabelGap);
}

bool CGraphImpl::has_ticks() const {
  return HasData() && plot().width() > 4 && plot().height() > 4;
}

bool CGraphImpl::CanZoomIn(Axis axis) const {
  return has_ticks() && shown(axis).size() > 2;
}

bool CGraphImpl::CanZoomOut(Axis axis) const {
  return has_ticks() && shown(axis).size() < whole(axis);
}

void CGraphImpl::ZoomIn(Axis axis) {
  const auto [from, to] = shown(axis);
  const int middle = (from + to) / 2;
  zoom_to(axis, {from + (middle - from) / 4, to - (to - middle) / 4});
}

void CGraphImpl::ZoomOut(Axis axis) {
  const Span now = shown(axis);
  const int growth = std::max(2, std::min(now.size() / (axis == Samples ? 4 : 2), whole(axis) - now.size()));
  zoom_to(axis, {std::max(0, now.from - growth / 2), std::min(whole(axis), now.to + growth / 2)});
}

void CGraphImpl::BestFit() {
  for (const Axis axis : {Samples, Values}) show_span(axis, {0, whole(axis)});
}

void CGraphImpl::zoom_to(Axis axis, Span span) {
  const int wider = std::max(0, whole(axis) / 100 - span.size()) / 2;
  show_span(axis, {span.from - wider, span.to + wider});
}

void CGraphImpl::show_span(Axis axis, Span span) {
  const int from = std::max(0, std::min(span.from, whole(axis) - span.size()));
  shown_[axis] = {from, from + span.size()};
  update();
  emit shown_changed();
}

// ---- Mouse

void CGraphImpl::show_cursor(QPoint at) {
  setCursor(drag_ ? Qt::ClosedHandCursor : plot().contains(at) ? Qt::OpenHandCursor : Qt::ArrowCursor);
}

void CGraphImpl::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton && plot().contains(event->pos()))
    drag_ = {event->pos(), shown(Samples), shown(Values)};
  show_cursor(event->pos());
}

void CGraphImpl::mouseMoveEvent(QMouseEvent* event) {
  const QRect area = plot();
  if (!(event->buttons() & Qt::LeftButton) || area.isEmpty()) drag_.reset();
  show_cursor(event->pos());
  if (!drag_) return;
  const auto pan = [this](Axis axis, Span span, int by, int pixels) {
    const int shift = static_cast<int>(int64_t{by} * span.size() / pixels);
    show_span(axis, {span.from + shift, span.to + shift});
  };
  pan(Samples, drag_->samples, drag_->anchor.x() - std::clamp(event->pos().x(), area.left(), area.right()),
      area.width());
  pan(Values, drag_->values, std::clamp(event->pos().y(), area.top(), area.bottom()) - drag_->anchor.y(),
      area.height());
}

void CGraphImpl::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) drag_.reset();
  show_cursor(event->pos());
}

void CGraphImpl::wheelEvent(QWheelEvent* event) {
  const int turn = event->angleDelta().y();
  if (turn == 0) return event->ignore();
  const Span now = shown(Values);
  const int shift = now.size() / 10 * (turn > 0 ? -1 : 1);
  show_span(Values, {now.from + shift, now.to + shift});
}

// ---- Painting

QColor CGraphImpl::GetBackColor() const {
  return background_.isValid() ? background_ : palette().color(QPalette::Base);
}

void CGraphImpl::SetBackColor(const QColor& colour) {
  background_ = colour;
  update();
}

PackedDib CGraphImpl::RenderToDib() {
  return ui::from_qimage(grab().toImage());
}

void CGraphImpl::draw_axes(QPainter& painter) const {
  const QRectF area = QRectF(plot()).translated(0.5, 0.5);
  const QPointF right = area.bottomRight(), top = area.topLeft();
  painter.drawPolyline(QPolygonF({top, area.bottomLeft(), right}));
  painter.setBrush(painter.pen().color());
  painter.drawPolygon(QPolygonF({right + QPointF(0, -3), right + QPointF(kArrow + 2, 0), right + QPointF(0, 3)}));
  painter.drawPolygon(QPolygonF({top + QPointF(-3, 0), top + QPointF(0, -kArrow - 2), top + QPointF(3, 0)}));
}

void CGraphImpl::draw_ticks(QPainter& painter) const {
  const QRect area = plot();
  const double left = area.left() + 0.5, top = area.top() + 0.5, bottom = top + area.height();
  QList<QLineF> grid;
  for (const Axis axis : {Samples, Values}) {
    const Span span = shown(axis);
    const int pixels = axis == Samples ? area.width() : area.height();
    const int label = fontMetrics().horizontalAdvance(QString::number(span.to));
    const int distance = tick_distance(pixels, span.size(), axis == Samples ? label + 12 : fontMetrics().height());
    for (int v = std::max(1, (span.from + distance - 1) / distance) * distance; v <= span.to; v += distance) {
      const int along = mul_div(v - span.from, pixels, span.size());
      if (axis == Samples) {
        grid.append({left + along, top, left + along, bottom});
        draw_label(painter, {std::min(left + along, width() - label / 2.0), bottom + kLabelGap},
                   Qt::AlignHCenter | Qt::AlignTop, QString::number(v));
      } else {
        grid.append({left, bottom - along, left + area.width(), bottom - along});
        draw_label(painter, {left - kLabelGap, bottom - along}, Qt::AlignRight | Qt::AlignVCenter, QString::number(v));
      }
    }
  }
  painter.setPen(QPen(ink_on(GetBackColor(), 0.41f), 1, Qt::DotLine));
  painter.drawLines(grid);
}

// Returns the curve of a channel. If a column of pixels has many samples, only the lowest and the highest are drawn.
QPolygonF CGraphImpl::curve(Channel channel) const {
  const QRectF area = QRectF(plot()).translated(0.5, 0.5);
  const Span along = shown(Samples), values = shown(Values);
  const int group = std::max(1, along.size() / static_cast<int>(area.width()));
  QPolygonF points;
  const auto value = [&](int i) { return profile_value(samples_[static_cast<size_t>(i)], channel); };
  const auto add = [&](int i) {
    points.append({area.left() + (i - along.from) * area.width() / along.size(),
                   area.bottom() - (value(i) - values.from) * area.height() / values.size()});
  };
  for (int first = along.from; first < along.to; first += group) {
    int lowest = first, highest = first;
    for (int i = first + 1; i < std::min(first + group, along.to); ++i) {
      if (value(i) < value(lowest)) lowest = i;
      if (value(i) > value(highest)) highest = i;
    }
    add(std::min(lowest, highest));
    if (lowest != highest) add(std::max(lowest, highest));
  }
  return points;
}

void CGraphImpl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const QColor background = GetBackColor();
  painter.fillRect(rect(), background);
  if (plot().isEmpty()) return;
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(ink_on(background));
  draw_axes(painter);
  if (!HasData())
    return painter.drawText(plot(), Qt::AlignCenter | Qt::TextWordWrap, lintavo_string("ids_profile_no_line"));
  if (has_ticks()) draw_ticks(painter);
  painter.setClipRect(plot().adjusted(0, 0, 1, 1));
  const double pen = shown(Samples).size() > plot().width() ? 0 : 1;  // crowded curves are drawn as thin as possible
  for (const Channel channel : {kChannelRed, kChannelGreen, kChannelBlue, kChannelAll})
    draw_curve(painter, curve(channel), channel_colour(channel, background), pen);
}
