// Shapes of two points: rectangle, ellipse, straight lines and arrow.
#include <algorithm>

#include "app/measure/shapes.h"
#include "lintavo/lintavo.h"

namespace measure {
namespace {

// Returns the arrow head that a number in records, settings or properties stands for. An arrow always has a head, so 0
// stands for kEndOpen and not for kEndNone.
LineEnd head_of(int number) {
  return LineEnd{kEndOpen + number};
}
int head_number(LineEnd head) {
  return head - kEndOpen;
}

class Rect final : public Shape {
 public:
  explicit Rect(const Tool& tool) : Shape(tool) {
    if (GetKind() == kKindLine) {
      arrow1_ = LineEnd{style()[Field::arrow1]};
      arrow2_ = LineEnd{style()[Field::arrow2]};
    } else if (GetKind() == kKindArrow) {
      arrow2_ = head_of(style()[Field::arrow]);
    }
  }

  Measures GetMeasures() const override {
    if (points.size() < 2) return {};
    const PointD p = value(a()), q = value(b());
    const double w = std::abs(q.x - p.x), h = std::abs(q.y - p.y);
    Measures m{.points = {p, q}, .position = middle(p, q)};
    switch (GetKind()) {
      case kKindRectangle:
        m.areas[0] = w * h;
        m.lengths[0] = 2 * (w + h);
        m.start = p;
        m.end = q;
        m.width[0] = w;
        m.height[0] = h;
        break;
      case kKindEllipse:
        m.diameters = {w, h};
        m.areas[0] = std::numbers::pi * w * h / 4;
        m.lengths[0] = ellipse_perimeter(w, h);
        break;
      case kKindLine:
        m.lengths[0] = distance(p, q);
        m.angle[0] = line_direction_angle(p, q);
        [[fallthrough]];
      case kKindArrow:
        m.start = p;
        m.end = q;
        break;
      default:
        break;
    }
    return m;
  }

  void SetCoordinate(int row, CoordinateRow to, Axis axis) override {
    // An end of an upright or level line moves only along the line, since both ends share the other coordinate.
    if (row >= 0 && static_cast<size_t>(row) < points.size() && to.points.size() == 1) {
      const PointD now = points[static_cast<size_t>(row)];
      if (is_upright()) to.points[0].x = now.x;
      if (is_level()) to.points[0].y = now.y;
    }
    Shape::SetCoordinate(row, std::move(to), axis);
  }

  void Follow(const QTransform& moved) override {
    const double grown = growth(moved), along = std::abs(moved.m11()), across = std::abs(moved.m12());
    if (std::min(along, across) > 1e-9 * grown) {  // the picture was turned, but not by 90, 180 or 270 degrees
      if (is_upright() || is_level()) straight_ = true, become(RectLine);
      if (!HasBox()) {
        Shape::Follow(moved);
        const PointD d = b() - a();
        // The picture was turned back, so the line is upright or level again.
        if (straight_ && std::min(std::abs(d.x), std::abs(d.y)) < 1e-6)
          become(std::abs(d.x) < std::abs(d.y) ? RectVerticalLine : RectHorizontalLine);
        return;
      }
      // The sides of rectangles and ellipses are always upright and level. So the shape's middle follows the picture,
      // and its sides grow with the picture, but they don't turn.
      const PointD from = middle(a(), b());
      const QPointF to = moved.map(QPointF(from.x, from.y));
      return Shape::Follow(QTransform(grown, 0, 0, grown, to.x() - grown * from.x, to.y() - grown * from.y));
    }
    Shape::Follow(moved);
    if (along >= across) return;  // without a quarter turn, upright lines are still upright
    if (is_upright()) {
      become(RectHorizontalLine);
    } else if (is_level()) {
      become(RectVerticalLine);
    }
  }

  void GetPropertyRows(PropertyRows& rows) const override {
    const bool arrow = GetKind() == kKindArrow;
    AddNameRows(rows);
    // Removes the row for the kind of label, since an arrow's label is always the name.
    if (arrow) rows.appearance.pop_back();
    AddPenRows(rows, style().logpen().color);
    // Removes the row for the line's style, since an arrow's line is always solid.
    if (arrow) rows.appearance.pop_back();
    if (HasBox()) AddBrushRows(rows, style().colour(Field::logbrush_color));

    const Measures m = GetMeasures();
    const auto add = [&](const char* key, const QString& text) { AddTextRow(rows, lintavo_string(key), text); };
    switch (GetKind()) {
      case kKindRectangle:
        AddExtentRows(rows);
        add("ids_layer_perimeter", pair_text(m.lengths));
        add("ids_layer_sheet4", pair_text(m.areas));
        break;
      case kKindEllipse:
        add("ids_layer_sheet2", point_text(*m.position));
        add("ids_layer_axes", pair_text(m.diameters));
        add("ids_layer_perimeter", pair_text(m.lengths));
        add("ids_layer_sheet4", pair_text(m.areas));
        break;
      case kKindLine:
        rows.add_number(kItemArrow1, arrow1_, kEndNone, kEndBarSolid);
        rows.add_number(kItemArrow2, arrow2_, kEndNone, kEndBarSolid);
        AddPointRow(rows, lintavo_string("ids_layer_sheet7"), a());
        AddPointRow(rows, lintavo_string("ids_layer_sheet8"), b());
        add("ids_layer_sheet5", pair_text(m.lengths));
        add_slope_row(rows, a() - b());
        add_angle_rows(rows, m.angle);
        break;
      case kKindArrow:
        rows.add_number(kItemArrow, head_number(arrow2_), 0, head_number(kEndSolid));
        break;
      default:
        break;
    }
    rows.coordinates = {{.label = lintavo_string("ids_layer_sheet7"), .points = {a()}},
                        {.label = lintavo_string("ids_layer_sheet8"), .points = {b()}}};
  }

 protected:
  bool HasBox() const override { return GetKind() == kKindRectangle || GetKind() == kKindEllipse; }

  void Constrain(size_t moved, bool ctrl) override {
    if (!is_upright() && !is_level()) return;
    // Only upright and level lines are constrained. Without Ctrl the dragged end can't leave the line. With Ctrl it
    // can, and the other end follows, so that the line stays upright or level.
    const PointD kept = points[ctrl ? moved : 1 - moved];
    PointD& follows = points[ctrl ? 1 - moved : moved];
    if (is_upright()) {
      follows.x = kept.x;
    } else {
      follows.y = kept.y;
    }
  }

  void Draw(Drawing& d) const override {
    if (points.size() < 2) return;
    d.pen(logpen);
    d.fill(bBrush, logbrush);
    switch (GetKind()) {
      case kKindRectangle:
        return d.box(a(), b());
      case kKindEllipse:
        return d.ellipse(middle(a(), b()), std::abs(b().x - a().x) / 2, std::abs(b().y - a().y) / 2);
      case kKindLine:
      case kKindArrow:
        return d.line_with_ends(a(), b(), arrow1_, arrow2_);
      default:
        return;
    }
  }

  std::optional<LabelText> GetLabel() const override {
    if (!IsComplete()) return std::nullopt;
    const Measures m = GetMeasures();
    const PointD low = box_around(points)[0], mid = middle(a(), b());
    QString size;  // stays empty if AddLabels() writes the size
    if (HasBox() && label != (GetKind() == kKindRectangle ? kLabelWidthHeight : kLabelAxes))
      size = label == kLabelPerimeter ? length_text(*m.lengths[0]) : area_text(*m.areas[0]);
    switch (GetKind()) {
      case kKindRectangle:
        return LabelText{.text = size, .anchor = low, .place = TextPlace::BelowLeft};
      case kKindEllipse:
        if (label == kLabelAxes)  // the axes have their own labels, so the name stands above the ellipse
          return LabelText{.anchor = {mid.x, low.y},
                           .place = TextPlace::Above,
                           .displaced_from = TextSpot{{low.x, mid.y}, TextPlace::AboveLeft}};
        return LabelText{.text = size, .anchor = {low.x, mid.y}, .place = TextPlace::AboveLeft};
      case kKindLine:
      case kKindArrow:
        return LabelText{.text = GetKind() == kKindLine ? length_text(*m.lengths[0]) : QString(),
                         .anchor = mid,
                         .place = place_beside(b() - a()),
                         .displaced_from = is_level() ? TextSpot{mid, TextPlace::Above}
                                                      : TextSpot{mid + kRightOfLine, TextPlace::Right}};
      default:
        return std::nullopt;
    }
  }

  void AddLabels(Drawing& d, std::vector<LabelText>& texts) const override {
    const PointD mid = middle(a(), b());
    const double f = pixels_per_unit();
    const QString width = length_text(std::abs(b().x - a().x) / f), height = length_text(std::abs(b().y - a().y) / f);
    if (GetKind() == kKindRectangle && label == kLabelWidthHeight) {
      texts.push_back({.index = 1, .text = width, .anchor = {mid.x, a().y}, .place = TextPlace::Above});
      texts.push_back({.index = 2, .text = height, .anchor = {b().x, mid.y}, .place = TextPlace::Centred});
    } else if (GetKind() == kKindEllipse && label == kLabelAxes) {
      d.line({a().x, mid.y}, {b().x, mid.y});
      d.line({mid.x, a().y}, {mid.x, b().y});
      const PointD low = box_around(points)[0], upper{mid.x, (low.y + mid.y) / 2}, left{(low.x + mid.x) / 2, mid.y};
      texts.push_back({.index = 1,
                       .text = height,
                       .anchor = upper,
                       .place = TextPlace::Right,
                       .displaced_from = TextSpot{upper, TextPlace::Centred}});
      texts.push_back({.index = 2,
                       .text = width,
                       .anchor = left,
                       .place = TextPlace::Below,
                       .displaced_from = TextSpot{left, TextPlace::Above}});
    }
  }

  bool Apply(const AppearanceRow& row) override {
    switch (row.id) {
      case kItemArrow1:
        arrow1_ = LineEnd{row.number()};
        return true;
      case kItemArrow2:
        arrow2_ = LineEnd{row.number()};
        return true;
      case kItemArrow:
        arrow2_ = head_of(row.number());
        return true;
      default:
        return Shape::Apply(row);
    }
  }

  Corners RecordBounds() const override { return {a(), b()}; }
  void WriteTail(platform::ByteWriter& out) const override {
    out.i32(arrow1_);
    out.i32(GetKind() == kKindArrow ? head_number(arrow2_) : arrow2_);
    write_point(out, labelOffset[1]);
    write_point(out, labelOffset[2]);
  }
  bool ReadTail(platform::ByteReader& in, const Corners& bounds, int version) override {
    points = {bounds[0], bounds[1]};
    if (version < 4) in.skip(8);
    const LineEnd first{in.i32()}, second{in.i32()};
    arrow1_ = arrow2_ = kEndNone;
    if (GetKind() == kKindLine) {
      arrow1_ = std::clamp(first, kEndNone, kEndBarSolid);
      arrow2_ = std::clamp(second, kEndNone, kEndBarSolid);
    } else if (GetKind() == kKindArrow) {
      arrow2_ = head_of(std::clamp<int>(second, 0, head_number(kEndBar)));
    }
    if (version >= 4) {
      labelOffset[1] = read_point(in);
      labelOffset[2] = read_point(in);
    }
    return true;
  }

 private:
  PointD a() const { return points[0]; }
  PointD b() const { return points[1]; }
  bool is_upright() const { return sub_kind() == RectVerticalLine; }
  bool is_level() const { return sub_kind() == RectHorizontalLine; }

  // Returns the perimeter by Ramanujan's second approximation.
  static double ellipse_perimeter(double w, double h) {
    if (w == 0 || h == 0) return 2 * (w + h);
    const double x = w / 2, y = h / 2, t = (x - y) / (x + y), k = 3 * t * t;
    return std::numbers::pi * (x + y) * (1 + k / (10 + std::sqrt(4 - k)));
  }

  bool straight_ = false;  // whether the line was upright or level before the picture was turned
  LineEnd arrow1_ = kEndNone, arrow2_ = kEndNone;  // the ends at the first and the second point
};

}  // namespace

std::unique_ptr<Shape> make_rect(const Tool& tool) {
  return std::make_unique<Rect>(tool);
}

}  // namespace measure
