// Drags a rectangle by its eight handles or as a whole. The selection and the rectangles of a camera use it, so that
// they behave alike. Rectangles are dragged in image pixels; handles have their places and sizes in view pixels.
#pragma once
#include <QPointF>
#include <QRectF>
#include <Qt>

#include "app/imagewin/view_map.h"

class RectTracker {
 public:
  static constexpr int kNone = -1, kInside = 8;  // what was hit; 0 to 7 are the handles, clockwise from the top left
  static constexpr double kReach = 3;            // view pixels from the middle of a handle to its edges

  static QRectF handle(const QRectF& in_view, int index);
  static int hit(const QRectF& in_view, QPointF view);
  static Qt::CursorShape cursor(int hit);

  // Starts to drag the part that was hit; does nothing for kNone.
  void begin(int hit, const QRectF& rect, const QRectF& bounds, QPointF image);
  void begin_new(const QRectF& bounds, QPointF image);  // starts a rectangle that grows from this point
  // Returns the rectangle for this position of the mouse. It lies inside the bounds, and never has a negative width or
  // height.
  QRectF drag(QPointF image) const;
  void end() { hit_ = kNone; }
  bool active() const { return hit_ != kNone; }

 private:
  int hit_ = kNone;
  QRectF rect_, bounds_;
  QPointF start_;
};
