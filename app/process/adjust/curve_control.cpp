#include "app/process/adjust/curve_control.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <utility>

#include "app/process/adjust/curve_table.h"

namespace {

constexpr int kInset = 2, kSide = 256 + 2 * kInset;

Point32 levels_at(const QMouseEvent& event) {
  return {event.pos().x() - kInset, 255 - event.pos().y()};
}
QPointF place_of(Point32 levels) {
  return {kInset + levels.x + 0.5, kInset + 255 - levels.y + 0.5};
}

}  // namespace

CCurve3Ctrl::CCurve3Ctrl(QWidget* parent) : QWidget(parent) {
  setFixedSize(kSide, kSide);
  setCursor(Qt::CrossCursor);
  reset(Mode::Points);
  reset(Mode::Freehand);
}

DibCurves CCurve3Ctrl::PrepareTables() const {
  DibCurves tables = freehand_;
  if (mode_ == Mode::Points) std::ranges::transform(points_, tables.begin(), BuildTable);
  return tables;
}

void CCurve3Ctrl::set_mode(Mode mode) {
  mode_ = mode;
  selected_.reset();
  show_change();
}

void CCurve3Ctrl::set_channel(Channel channel) {
  channel_ = channel;
  selected_.reset();
  update();
}

void CCurve3Ctrl::set_grid(bool on) {
  grid_ = on;
  update();
}

void CCurve3Ctrl::reset() {
  reset(mode_);
  show_change();
}

void CCurve3Ctrl::reset(Mode mode) {
  selected_.reset();
  if (mode == Mode::Points) return points_.fill({{0, 0}, {255, 255}});
  for (CurveTable& table : freehand_) std::iota(table.begin(), table.end(), 0);
}

void CCurve3Ctrl::show_change() {
  update();
  emit changed();
}

// ---- Control points

bool CCurve3Ctrl::HitTest(Point32 at) {
  constexpr int kReach = 5;
  const std::vector<Point32>& points = points_[channel_];
  const auto hit = std::ranges::find_if(points, [=](Point32 p) { return std::abs(at.x - p.x) < kReach; });
  selected_.reset();
  if (hit == points.end()) return false;
  if (std::abs(at.y - hit->y) < kReach) selected_ = static_cast<size_t>(hit - points.begin());
  return true;
}

void CCurve3Ctrl::AddPoint(Point32 at) {
  if (HitTest(at)) return update();
  std::vector<Point32>& points = points_[channel_];
  if (at.x < points.front().x) {
    points.front() = at;
  } else if (at.x > points.back().x) {
    points.back() = at;
  } else {
    const auto added = points.insert(std::ranges::upper_bound(points, at.x, {}, &Point32::x), at);
    selected_ = static_cast<size_t>(added - points.begin());
  }
  show_change();
}

void CCurve3Ctrl::RemoveSelected() {
  std::vector<Point32>& points = points_[channel_];
  if (!selected_ || points.size() < 3) return;
  points.erase(points.begin() + static_cast<ptrdiff_t>(*selected_));
  selected_.reset();
  show_change();
}

// Moves the selected point. A point that is dragged close to its neighbour is removed, unless only two are left.
void CCurve3Ctrl::move_selected(Point32 to) {
  constexpr int kTooNear = 8;
  std::vector<Point32>& points = points_[channel_];
  const size_t i = *selected_;
  if ((i > 0 && to.x - points[i - 1].x <= kTooNear) || (i + 1 < points.size() && points[i + 1].x - to.x <= kTooNear))
    return RemoveSelected();
  points[i] = to;
  show_change();
}

// ---- Freehand

void CCurve3Ctrl::draw_to(Point32 to) {
  const Point32 from = *std::exchange(pen_, to);
  CurveTable& table = freehand_[channel_];
  for (int x = std::max(0, std::min(from.x, to.x)); x <= std::min(255, std::max(from.x, to.x)); ++x) {
    const int y = to.x == from.x ? to.y : (from.y * (to.x - x) + to.y * (x - from.x)) / (to.x - from.x);
    table[static_cast<size_t>(x)] = std::clamp(255 - y, 0, 255);
  }
  show_change();
}

// ---- Mouse and painting

void CCurve3Ctrl::mousePressEvent(QMouseEvent* event) {
  if (event->buttons() != Qt::LeftButton) return;
  if (mode_ == Mode::Points) return AddPoint(levels_at(*event));
  pen_ = {event->pos().x() - kInset, event->pos().y()};
}

void CCurve3Ctrl::mouseMoveEvent(QMouseEvent* event) {
  const int x = std::clamp(event->pos().x(), 0, 255), y = std::clamp(event->pos().y(), 0, 255);
  if (selected_) {
    move_selected({x, 255 - y});
  } else if (pen_) {
    draw_to({x, y});
  }
}

void CCurve3Ctrl::mouseReleaseEvent(QMouseEvent* event) {
  if (event->button() == Qt::RightButton && mode_ == Mode::Points && HitTest(levels_at(*event))) RemoveSelected();
  selected_.reset();
  pen_.reset();
  update();
}

void CCurve3Ctrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const QColor background = palette().color(QPalette::Base), colour = channel_colour(channel_, background);
  painter.fillRect(rect(), ink_on(background, 0.5f));
  painter.fillRect(rect().adjusted(1, 1, -1, -1), background);
  for (int level = 32; grid_ && level < 256; level += 32) {
    painter.fillRect(kInset + level, 1, 1, kSide - 2, ink_on(background, 0.18f));
    painter.fillRect(1, kInset + 255 - level, kSide - 2, 1, ink_on(background, 0.18f));
  }
  painter.setPen(ink_on(background, 0.6f));
  for (const int level : {64, 128, 192}) {
    draw_label(painter, place_of({level, 0}), Qt::AlignHCenter | Qt::AlignBottom, QString::number(level));
    draw_label(painter, place_of({2, level}), Qt::AlignLeft | Qt::AlignVCenter, QString::number(level));
  }

  const CurveTable table = mode_ == Mode::Points ? BuildTable(points_[channel_]) : freehand_[channel_];
  QPolygonF curve;
  for (int x = 0; x < 256; ++x) curve << place_of({x, table[static_cast<size_t>(x)]});
  draw_curve(painter, curve, colour, 1.3);
  if (mode_ != Mode::Points) return;

  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(colour);
  const std::vector<Point32>& points = points_[channel_];
  for (size_t i = 0; i < points.size(); ++i) {
    painter.setBrush(selected_ == i ? background : colour);
    painter.drawRect(QRectF(place_of(points[i]) - QPointF(3, 3), QSizeF(6, 6)));
  }
}
