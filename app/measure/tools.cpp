#include "app/measure/tools.h"

namespace measure {
namespace {

// Type and sub-kind as stored records have them.
constexpr Tool kTools[] = {
    {Cmd::ObjectSelect, "ids_menu_object_select", "pointer", kKindNone},
    {Cmd::Point, "ids_menu_point", "point", kKindPoint},
    {Cmd::Angle3Points, "ids_menu_angle_3_points", "angle", kKindAngle, AngleThreePoints},
    {Cmd::Angle4Points, "ids_menu_angle_4_points", "angle", kKindAngle, AngleFourPoints},
    {Cmd::Line, "ids_menu_line", "line", kKindRectangle, RectLine},
    {Cmd::Rectangle, "ids_menu_rectangle", "rectangle", kKindRectangle, RectRectangle},
    {Cmd::Ellipse, "ids_menu_ellipse", "ellipse", kKindRectangle, RectEllipse},
    {Cmd::Polygon, "ids_menu_polygon", "polygon", kKindPolygon},
    {Cmd::Text, "ids_menu_text", "text", kKindText},
    {Cmd::Parallel, "ids_menu_parallel", nullptr, kKindParallel, Line2Parallel},
    {Cmd::Vertical4Points, "ids_menu_vertical_4_points", nullptr, kKindParallel, Line2Perpendicular},
    {Cmd::Arc, "ids_menu_arc", "arc", kKindCircle, CircleArc},
    {Cmd::CircleCenterRadius, "ids_menu_circle_center_radius", "circle", kKindCircle, CircleCenterRadius},
    {Cmd::Circle2Points, "ids_menu_circle_2_points", "circle", kKindCircle, CircleTwoPoints},
    {Cmd::Circle3Points, "ids_menu_circle_3_points", "circle", kKindCircle, CircleThreePoints},
    {Cmd::Annulus, "ids_menu_annulus", nullptr, kKindCircle, CircleAnnulus},
    {Cmd::Vertical3Points, "ids_menu_vertical_3_points", nullptr, kKindParallel, Line2Foot},
    {Cmd::VerticalLine, "ids_menu_vertical_line", "line", kKindRectangle, RectVerticalLine},
    {Cmd::HorizontalLine, "ids_menu_horizontal_line", "line", kKindRectangle, RectHorizontalLine},
    {Cmd::TwoCircles3Points, "ids_menu_two_circles_3_points", nullptr, kKindCircle, TwoCirclesThreePoints},
    {Cmd::TwoCirclesCenterRadius, "ids_menu_two_circles_center_radius", nullptr, kKindCircle, TwoCirclesCenterRadius},
    {Cmd::TwoParallels, "ids_menu_two_parallels", nullptr, kKindParallel, Line2TwoParallels},
    {Cmd::CurveMode1, "ids_menu_curve_mode_1", nullptr, kKindFreehand},
    {Cmd::CurveMode2, "ids_menu_curve_mode_2", nullptr, kKindPolyline},
    {Cmd::Arrow, "ids_menu_arrow", "arrow", kKindRectangle, RectArrow},
    {Cmd::Line3Points, "ids_menu_line_3_points", "line", kKindRectangle, RectLine3P},
};

}  // namespace

std::span<const Tool> tools() {
  return kTools;
}

}  // namespace measure
