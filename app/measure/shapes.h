// The shape classes' makers, for make_shape alone: everybody else speaks to Shape.
#pragma once
#include "app/measure/shape.h"

namespace measure {
std::unique_ptr<Shape> make_point();
std::unique_ptr<Shape> make_angle(bool four_points);
std::unique_ptr<Shape> make_rect(int sub_kind);
std::unique_ptr<Shape> make_poly(ShapeKind type);
std::unique_ptr<Shape> make_text();
std::unique_ptr<Shape> make_line2(int sub_kind);
std::unique_ptr<Shape> make_circle(int sub_kind);
std::unique_ptr<Shape> make_scalebar();
}  // namespace measure
