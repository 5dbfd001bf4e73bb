// Everything that two points define: rectangle, ellipse, straight lines, arrow; and the dimension line, whose third
// point says how far beside them it stands.
#include <algorithm>

#include "app/measure/geometry.h"
#include "app/measure/layers.h"
#include "app/measure/settings.h"
#include "app/measure/shapes.h"
#include "lintavo/lintavo.h"

namespace measure {
namespace {

constexpr double kOvershoot = 7;  // of extension lines beyond the dimension line

// An arrow always has a head, so records, settings and properties count its heads from the open one.
LineEnd head_of(int number) {
  return LineEnd{kEndOpen + number};
}
int head_number(LineEnd head) {
  return head - kEndOpen;
}

Style style_for(int sub_kind) {
  switch (sub_kind) {
    case RectRectangle:
      return Style::RECTANGLE;
    case RectEllipse:
      return Style::ELLIPSE;
    case RectArrow:
      return Style::ARROW;
    case RectLine3P:
      return Style::LINE3P;
    default:
      return Style::LINE;
  }
}

class Rect final : public Shape {
 public:
  explicit Rect(int sub_kind) : Shape(kKindRectangle, style_for(sub_kind)), subKind_(sub_kind) {
    const KindStyle& style = style_of(style_for(sub_kind));
    if (is_line()) {
      arrow1_ = LineEnd{style[Field::arrow1]};
      arrow2_ = LineEnd{style[Field::arrow2]};
    } else if (sub_kind == RectArrow) {
      arrow2_ = head_of(style[Field::arrow]);
    } else if (sub_kind == RectLine3P) {
      arrow1_ = arrow2_ = LineEnd{style[Field::arrow]};
    }
  }

  ShapeKind GetKind() const override {
    static constexpr ShapeKind kKinds[] = {kKindRectangle, kKindNone, kKindEllipse, kKindLine,
                                           kKindLine,      kKindLine, kKindArrow,   kKindLine};
    return subKind_ >= 0 && subKind_ <= RectLine3P ? kKinds[subKind_] : kKindNone;
  }
  bool IsComplete() const override { return points.size() == PointsNeeded(); }
  ShapeGeometry GetGeometry() const override {
    ShapeGeometry g = Shape::GetGeometry();
    if (subKind_ == RectLine3P && IsComplete()) {
      const Line l = dimension_line();
      g.points = {rounded(l.a), rounded(l.b)};
    }
    return g;
  }

  Measures GetMeasures() const override {
    if (points.size() < 2) return {};
    const PointD p = value(a()), q = value(b());
    const double w = std::abs(q.x - p.x), h = std::abs(q.y - p.y);
    Measures m{.points = {p, q}, .position = middle(p, q)};
    switch (subKind_) {
      case RectRectangle:
        m.sheet4[0] = w * h;
        m.sheet5[0] = 2 * (w + h);
        m.sheet7 = p;
        m.sheet8 = q;
        m.width = w;
        m.height = h;
        break;
      case RectEllipse:
        m.sheet3 = {w, h};
        m.sheet4[0] = std::numbers::pi * w * h / 4;
        m.sheet5[0] = ellipse_perimeter(w, h);
        break;
      case RectLine:
      case RectVerticalLine:
      case RectHorizontalLine:
        m.sheet5[0] = distance(p, q);
        m.angle[0] = line_direction_angle(p, q);
        m.sheet7 = p;
        m.sheet8 = q;
        break;
      case RectArrow:
        m.sheet7 = p;
        m.sheet8 = q;
        break;
      case RectLine3P: {
        m = {};
        m.sheet5[0] = distance(p, q);
        m.angle[0] = line_direction_angle(p, q);
        if (!IsComplete()) break;
        const Line l = dimension_line();
        m.sheet7 = value(l.a);
        m.sheet8 = value(l.b);
        m.points = {*m.sheet7, *m.sheet8};
        m.position = middle(*m.sheet7, *m.sheet8);
        break;
      }
      default:
        break;
    }
    return m;
  }

  void MoveHandleTo(int handle, PointD p, bool ctrl) override {
    if (subKind_ != RectLine3P || handle != 3) return Shape::MoveHandleTo(handle, p, ctrl);
    // The dimension line may stand beside the image.
    if (points.size() < 3 || points[2] == p) return;
    points[2] = p;
    Changed();
  }
  bool SetCoordinate(int row, CoordinateRow to, Axis axis) override {
    // Only along the line: the other coordinate belongs to both ends.
    if (row >= 0 && static_cast<size_t>(row) < points.size() && to.points.size() == 1) {
      const PointD now = points[static_cast<size_t>(row)];
      if (subKind_ == RectVerticalLine) to.points[0].x = now.x;
      if (subKind_ == RectHorizontalLine) to.points[0].y = now.y;
    }
    return Shape::SetCoordinate(row, std::move(to), axis);
  }

  void Follow(const QTransform& moved) override {
    Shape::Follow(moved);
    if (std::abs(moved.m11()) >= std::abs(moved.m12())) return;  // no quarter turn: what was upright still is
    if (subKind_ == RectVerticalLine) {
      subKind_ = RectHorizontalLine;
    } else if (subKind_ == RectHorizontalLine) {
      subKind_ = RectVerticalLine;
    }
  }

  void GetPropertyRows(PropertyRows& rows) const override {
    AddNameRows(rows);
    if (subKind_ == RectArrow) rows.appearance.pop_back();  // its label is always the name
    const KindStyle& style = style_of(style_for(subKind_));
    AddPenRows(rows, style.logpen().color);
    if (subKind_ == RectArrow) rows.appearance.pop_back();  // and its line is always solid
    if (HasBox()) AddBrushRows(rows, style.colour(Field::logbrush_color));
    if (is_line()) {
      rows.add_number(kItemArrow1, arrow1_, kEndNone, kEndBarSolid);
      rows.add_number(kItemArrow2, arrow2_, kEndNone, kEndBarSolid);
    } else if (subKind_ == RectArrow) {
      rows.add_number(kItemArrow, head_number(arrow2_), 0, head_number(kEndSolid));
    } else if (subKind_ == RectLine3P) {
      rows.add_number(kItemArrows, arrow1_, kEndNone, kEndSolid);
    }

    const Measures m = GetMeasures();
    const auto add = [&](const char* key, const QString& text) { AddTextRow(rows, lintavo_string(key), text); };
    if (subKind_ == RectRectangle) {
      AddExtentRows(rows);
      add("ids_layer_perimeter", pair_text(m.sheet5));
      add("ids_layer_sheet4", pair_text(m.sheet4));
    } else if (subKind_ == RectEllipse) {
      add("ids_layer_sheet2", point_text(*m.position));
      add("ids_layer_axes", pair_text(m.sheet3));
      add("ids_layer_perimeter", pair_text(m.sheet5));
      add("ids_layer_sheet4", pair_text(m.sheet4));
    } else if (is_line() || subKind_ == RectLine3P) {
      if (is_line()) {
        AddPointRow(rows, lintavo_string("ids_layer_sheet7"), a());
        AddPointRow(rows, lintavo_string("ids_layer_sheet8"), b());
      }
      add("ids_layer_sheet5", pair_text(m.sheet5));
      add_slope_row(rows, a() - b());
      add_angle_rows(rows, m.angle);
      if (subKind_ == RectLine3P && IsComplete()) {
        AddPointRow(rows, lintavo_string("ids_layer_sheet7"), dimension_line().a, false);
        AddPointRow(rows, lintavo_string("ids_layer_sheet8"), dimension_line().b, false);
      }
    }

    if (subKind_ == RectLine3P) return AddPointRows(rows);
    rows.coordinates = {{.label = lintavo_string("ids_layer_sheet7"), .points = {points[0]}},
                        {.label = lintavo_string("ids_layer_sheet8"), .points = {points[1]}}};
  }

 protected:
  bool HasBox() const override { return subKind_ == RectRectangle || subKind_ == RectEllipse; }
  size_t PointsNeeded() const override { return subKind_ == RectLine3P ? 3 : 2; }
  bool MovesFreely() const override { return subKind_ == RectLine3P; }

  void Constrain(size_t moved, bool ctrl) override {
    if (subKind_ != RectVerticalLine && subKind_ != RectHorizontalLine) return;
    // The end slides along the line; with Ctrl it takes the whole line along.
    const PointD kept = points[ctrl ? moved : 1 - moved];
    PointD& follows = points[ctrl ? 1 - moved : moved];
    if (subKind_ == RectVerticalLine) {
      follows.x = kept.x;
    } else {
      follows.y = kept.y;
    }
  }

  void Draw(Drawing& d) const override {
    if (points.size() < 2) return;
    d.pen(logpen);
    d.fill(bBrush, logbrush);
    switch (subKind_) {
      case RectRectangle:
        return d.box(a(), b());
      case RectEllipse:
        return d.ellipse(middle(a(), b()), std::abs(b().x - a().x) / 2, std::abs(b().y - a().y) / 2);
      case RectLine:
      case RectVerticalLine:
      case RectHorizontalLine:
      case RectArrow:
        return d.line_with_ends(a(), b(), arrow1_, arrow2_);
      case RectLine3P:
        return draw_dimension(d);
      default:
        return;
    }
  }

  std::optional<LabelText> GetLabel() const override {
    if (!IsComplete()) return std::nullopt;
    const Measures m = GetMeasures();
    const PointD low{std::min(a().x, b().x), std::min(a().y, b().y)}, mid = middle(a(), b());
    QString size;  // none where labels of their own tell it
    if (HasBox() && label != (subKind_ == RectRectangle ? kLabelWidthHeight : kLabelAxes))
      size = label == kLabelPerimeter ? length_text(*m.sheet5[0]) : area_text(*m.sheet4[0]);
    const auto beside = [](const QString& text, Line l) {
      return LabelText{.text = text, .anchor = middle(l.a, l.b), .place = place_beside(l.direction())};
    };
    switch (subKind_) {
      case RectRectangle:
        return LabelText{.text = size, .anchor = low, .place = TextPlace::BelowLeft};
      case RectEllipse:  // above it where the axes have texts
        return label == kLabelAxes ? LabelText{.anchor = {mid.x, low.y}, .place = TextPlace::Above}
                                   : LabelText{.text = size, .anchor = {low.x, mid.y}, .place = TextPlace::AboveLeft};
      case RectLine:
      case RectVerticalLine:
      case RectHorizontalLine:
        return beside(length_text(*m.sheet5[0]), {a(), b()});
      case RectLine3P:
        return beside(length_text(*m.sheet5[0]), dimension_line());
      case RectArrow:
        return beside({}, {a(), b()});
      default:
        return std::nullopt;
    }
  }

  void AddLabels(Drawing& d, std::vector<LabelText>& texts) const override {
    const PointD mid = middle(a(), b());
    const double f = pixels_per_unit();
    const QString width = length_text(std::abs(b().x - a().x) / f), height = length_text(std::abs(b().y - a().y) / f);
    if (subKind_ == RectRectangle && label == kLabelWidthHeight) {
      texts.push_back({.index = 1, .text = width, .anchor = {mid.x, a().y}, .place = TextPlace::Above});
      texts.push_back({.index = 2, .text = height, .anchor = {b().x, mid.y}, .place = TextPlace::Centred});
    } else if (subKind_ == RectEllipse && label == kLabelAxes) {
      d.line({a().x, mid.y}, {b().x, mid.y});
      d.line({mid.x, a().y}, {mid.x, b().y});
      const double top = std::min(a().y, b().y), left = std::min(a().x, b().x);
      texts.push_back({.index = 1, .text = height, .anchor = {mid.x, (top + mid.y) / 2}, .place = TextPlace::Right});
      texts.push_back({.index = 2, .text = width, .anchor = {(left + mid.x) / 2, mid.y}, .place = TextPlace::Below});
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
      case kItemArrows:
        arrow1_ = arrow2_ = LineEnd{row.number()};
        return true;
      default:
        return Shape::Apply(row);
    }
  }

  Corners RecordBounds() const override { return {points[0], points[1]}; }
  void WriteTail(platform::ByteWriter& out) const override {
    out.i32(subKind_);
    out.i32(arrow1_);
    out.i32(subKind_ == RectArrow ? head_number(arrow2_) : arrow2_);
    write_point(out, labelOffset[1]);
    write_point(out, labelOffset[2]);
    if (subKind_ != RectLine3P) return;
    write_point(out, points.back());  // the third point, or the second while that is missing
  }
  bool ReadTail(platform::ByteReader& in, const Corners& bounds, uint32_t, int version) override {
    points = {bounds[0], bounds[1]};
    subKind_ = in.i32();
    if (version < 4) in.skip(8);
    const LineEnd first{in.i32()}, second{in.i32()};
    arrow1_ = arrow2_ = kEndNone;
    if (is_line()) {
      arrow1_ = std::clamp(first, kEndNone, kEndBarSolid);
      arrow2_ = std::clamp(second, kEndNone, kEndBarSolid);
    } else if (subKind_ == RectArrow) {
      arrow2_ = head_of(std::clamp<int>(second, 0, head_number(kEndBar)));
    } else if (subKind_ == RectLine3P) {
      arrow1_ = arrow2_ = std::clamp(first, kEndNone, kEndSolid);
    }
    if (version >= 4) {
      labelOffset[1] = read_point(in);
      labelOffset[2] = read_point(in);
    }
    if (subKind_ == RectLine3P) points.push_back(read_point(in));
    return true;
  }

 private:
  PointD a() const { return points[0]; }
  PointD b() const { return points[1]; }
  bool is_line() const { return subKind_ >= RectLine && subKind_ <= RectHorizontalLine; }

  // Ramanujan's second approximation.
  static double ellipse_perimeter(double w, double h) {
    if (w == 0 || h == 0) return 2 * (w + h);
    const double x = w / 2, y = h / 2, t = (x - y) / (x + y), k = 3 * t * t;
    return std::numbers::pi * (x + y) * (1 + k / (10 + std::sqrt(4 - k)));
  }

  // Both ends, carried across to the third point.
  Line dimension_line() const {
    const PointD along = b() - a(), third = points[2];
    return {foot(a(), third, along), foot(b(), third, along)};
  }

  void draw_dimension(Drawing& d) const {
    if (a() == b()) return;
    if (points.size() == 2) {
      d.line_with_ends(a(), b(), arrow1_, arrow2_);
      // Both perpendiculars across the whole image show where the dimension line can go.
      const PointD out = across(b() - a());
      if (!layer) return;
      const Rect32& image = layer->set.imageBounds();
      const double reach = (std::abs(static_cast<double>(image.right) - image.left) +
                            std::abs(static_cast<double>(image.bottom) - image.top)) /
                           length(out);
      for (const PointD p : {a(), b()}) d.line(p - out * reach, p + out * reach);
      return;
    }
    const Line l = dimension_line();
    const double beside = distance(a(), l.a);
    if (beside < 1.1920928955078125e-7) return d.line_with_ends(a(), b(), arrow1_, arrow2_);
    const PointD over = (l.a - a()) * (kOvershoot / beside);
    d.line(a(), l.a + over);
    d.line(b(), l.b + over);
    d.line_with_ends(l.a, l.b, arrow1_, arrow2_);
  }

  int subKind_;
  LineEnd arrow1_ = kEndNone, arrow2_ = kEndNone;  // at the first and the second point
};

}  // namespace

std::unique_ptr<Shape> make_rect(int sub_kind) {
  return std::make_unique<Rect>(sub_kind);
}

}  // namespace measure
