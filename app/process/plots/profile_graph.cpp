#include "app/process/plots/profile_graph.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "app/base/ruler_steps.h"
#include "app/imagewin/dib_image.h"
#include "imaging/bitmap/luminance.h"
#include "lintavo/lintavo.h"
#include "platform/math.h"
#include "ui/render.h"

namespace {

constexpr int kMargin = 2, kArrow = 5, kLabelGap = 5;

// From one tick to the next; at least `least` pixels.
int tick_distance(int pixels, int span, int least) {
  int distance = 10 * ruler_pixel_step(pixels, span);
  while (int64_t{distance} * pixels < int64_t{least} * span) distance *= 2;
  return distance;
}

// 1, 2 or 5 times a power of ten, and no less.
double round_step(double least) {
  const double power = std::pow(10, std::floor(std::log10(least)));
  return power * (least <= power ? 1 : least <= 2 * power ? 2 : least <= 5 * power ? 5 : 10);
}

}  // namespace

double profile_value(const PixelLevels& sample, Channel channel) {
  const auto [red, green, blue] = sample;
  if (channel == kChannelAll) return bitmap::luma_in_thousandths(blue, green, red) / 1000;
  return channel == kChannelRed ? red : channel == kChannelGreen ? green : blue;
}

CGraphImpl::CGraphImpl(QWidget* parent) : QWidget(parent) {
  setAttribute(Qt::WA_OpaquePaintEvent);
  setMouseTracking(true);
  setFocusPolicy(Qt::ClickFocus);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
}

void CGraphImpl::SetData(LineProfile data) {
  if (data.samples.size() > kMostSamples || data == data_) return;
  const bool recount = data.samples.size() != data_.samples.size();
  data_ = std::move(data);
  if (recount) {
    drag_.reset();
    show_span(Samples, {0, whole(Samples)});
  }
  update();
}

// ---- What is shown

QRect CGraphImpl::plot() const {
  const QFontMetrics font = fontMetrics();
  const int label = std::max(font.horizontalAdvance(level_text(data_.scale, 0)),
                             font.horizontalAdvance(level_text(data_.scale, 255)));
  return rect().adjusted(kMargin + label + 8, kMargin + 2 * kArrow, -kMargin - 2 * kArrow,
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
  const Span samples = shown(Samples), values = shown(Values);
  const int label = fontMetrics().horizontalAdvance(QString::number(samples.to));
  const double start = samples.from * data_.step, length = samples.size() * data_.step;
  const int distance = tick_distance(area.width(), round_int(length), label + 12);
  for (int v = std::max(1, static_cast<int>(std::ceil(start / distance))) * distance; v <= start + length;
       v += distance) {
    const int along = static_cast<int>((v - start) * area.width() / length);
    grid.append({left + along, top, left + along, bottom});
    draw_label(painter, {std::min(left + along, width() - label / 2.0), bottom + kLabelGap},
               Qt::AlignHCenter | Qt::AlignTop, QString::number(v));
  }
  // Round numbers of what the levels stand for, which may fall from black to white.
  const LevelScale scale = data_.scale ? data_.scale : LevelScale{0, 255};
  const double from = scale.count(values.from), to = scale.count(values.to), range = std::abs(to - from);
  const double step = round_step(range * fontMetrics().height() / area.height());
  for (double n = std::ceil(std::min(from, to) / step); n * step <= std::max(from, to); ++n) {
    const double up = bottom - std::abs(n * step - from) / range * area.height();
    if (n * step == from) continue;  // the axis
    grid.append({left, up, left + area.width(), up});
    draw_label(painter, {left - kLabelGap, up}, Qt::AlignRight | Qt::AlignVCenter, QString::number(n * step, 'g', 6));
  }
  painter.setPen(QPen(ink_on(GetBackColor(), 0.41f), 1, Qt::DotLine));
  painter.drawLines(grid);
}

// Of many samples in one column of pixels only the lowest and the highest count.
QPolygonF CGraphImpl::curve(Channel channel) const {
  const QRectF area = QRectF(plot()).translated(0.5, 0.5);
  const Span along = shown(Samples), values = shown(Values);
  const int group = std::max(1, along.size() / static_cast<int>(area.width()));
  QPolygonF points;
  const auto value = [&](int i) { return profile_value(data_.samples[static_cast<size_t>(i)], channel); };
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
  if (!HasData()) {
    painter.setPen(ink_on(background, 0.6f));
    return painter.drawText(plot(), Qt::AlignCenter | Qt::TextWordWrap, lintavo_string("ids_profile_hint"));
  }
  if (has_ticks()) draw_ticks(painter);
  painter.setClipRect(plot().adjusted(0, 0, 1, 1));
  const double pen = shown(Samples).size() > plot().width() ? 0 : 1;  // crowded curves: as thin as the screen can
  for (const Channel channel : {kChannelRed, kChannelGreen, kChannelBlue, kChannelAll})
    draw_curve(painter, curve(channel), channel_colour(channel, background), pen);
}
