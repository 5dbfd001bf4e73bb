#include "app/imagewin/rect_tracker.h"

#include <algorithm>

namespace {

// The edges that each handle moves: -1 stands for the left or top edge, 1 for the right or bottom edge, 0 for none.
constexpr struct {
  int x, y;
  Qt::CursorShape cursor;
} kHandles[8] = {{-1, -1, Qt::SizeFDiagCursor}, {0, -1, Qt::SizeVerCursor},  {1, -1, Qt::SizeBDiagCursor},
                 {1, 0, Qt::SizeHorCursor},     {1, 1, Qt::SizeFDiagCursor}, {0, 1, Qt::SizeVerCursor},
                 {-1, 1, Qt::SizeBDiagCursor},  {-1, 0, Qt::SizeHorCursor}};

// Moves one of two opposite edges: `low` if `side` is -1, `high` if it is 1.
void move_edge(double& low, double& high, int side, double by, double least, double most) {
  if (side == 0) return;
  double& edge = side < 0 ? low : high;
  edge = std::clamp(edge + by, least, most);
  if (low > high) std::swap(low, high);
}

double keep_inside(double low, double high, double by, double least, double most) {
  return std::clamp(by, std::min(least - low, 0.0), std::max(most - high, 0.0));
}

}  // namespace

QRectF RectTracker::handle(const QRectF& in_view, int index) {
  const auto& h = kHandles[index];
  const QPointF middle = in_view.center();
  const double x = h.x < 0 ? in_view.left() : h.x > 0 ? in_view.right() : middle.x();
  const double y = h.y < 0 ? in_view.top() : h.y > 0 ? in_view.bottom() : middle.y();
  return {x - kReach, y - kReach, 2 * kReach + 1, 2 * kReach + 1};
}

int RectTracker::hit(const QRectF& in_view, QPointF view) {
  // Handles react in a larger area than the visible one, since at the picture's corner only a quarter of a handle is
  // visible. On a small rectangle this area is smaller, so that enough of the inside is left.
  const double more = std::clamp(std::min(in_view.width(), in_view.height()) / 8, 0.0, 6.0);
  // Corners are tested first, since on a small rectangle they cover the handles of the sides.
  for (const int index : {0, 2, 4, 6, 1, 3, 5, 7}) {
    if (handle(in_view, index).adjusted(-more, -more, more, more).contains(view)) return index;
  }
  return in_view.contains(view) ? kInside : kNone;
}

Qt::CursorShape RectTracker::cursor(int hit) {
  if (hit == kInside) return Qt::SizeAllCursor;
  return hit >= 0 && hit < 8 ? kHandles[hit].cursor : Qt::CrossCursor;
}

void RectTracker::begin(int hit, const QRectF& rect, const QRectF& bounds, QPointF image) {
  hit_ = hit;
  rect_ = rect.normalized();
  bounds_ = bounds;
  start_ = image;
}

void RectTracker::begin_new(const QRectF& bounds, QPointF image) {
  const QPointF corner(std::clamp(image.x(), bounds.left(), bounds.right()),
                       std::clamp(image.y(), bounds.top(), bounds.bottom()));
  begin(4, {corner, corner}, bounds, corner);  // the new rectangle is dragged by its bottom-right handle
}

QRectF RectTracker::drag(QPointF image) const {
  double left = rect_.left(), top = rect_.top(), right = rect_.right(), bottom = rect_.bottom();
  const QPointF by = image - start_;
  if (hit_ == kInside) {
    const double dx = keep_inside(left, right, by.x(), bounds_.left(), bounds_.right());
    const double dy = keep_inside(top, bottom, by.y(), bounds_.top(), bounds_.bottom());
    return rect_.translated(dx, dy);
  }
  if (hit_ >= 0) {
    move_edge(left, right, kHandles[hit_].x, by.x(), bounds_.left(), bounds_.right());
    move_edge(top, bottom, kHandles[hit_].y, by.y(), bounds_.top(), bounds_.bottom());
  }
  return {QPointF(left, top), QPointF(right, bottom)};
}
