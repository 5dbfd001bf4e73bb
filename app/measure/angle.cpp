// An angle: between the arms of a vertex (three points), or between two lines (four points).
#include "app/base/units.h"
#include "app/measure/geometry.h"
#include "app/measure/layers.h"
#include "app/measure/settings.h"
#include "app/measure/shapes.h"
#include "lintavo/lintavo.h"

namespace measure {
namespace {

class Angle final : public Shape {
 public:
  explicit Angle(bool four_points) : Shape(kKindAngle, Style::ANGLE), needed_(four_points ? 4 : 3) {}

  bool IsComplete() const override { return points.size() == needed_; }
  Measures GetMeasures() const override {
    Measures m;
    for (const PointD& p : points) m.points.push_back(value(p));
    if (!IsComplete()) return m;
    if (needed_ == 4) {
      m.angle[0] = angle_between_lines(first().direction(), second().direction());
      return m;
    }
    const PointD a = points[0], b = points[1], c = points[2];
    m.angle[0] = angle_at_vertex(a, b, c);
    m.sheet7 = value(a);
    m.sheet8 = value(c);
    m.position = value((a + b + c) * (1.0 / 3));
    return m;
  }
  void GetPropertyRows(PropertyRows& rows) const override {
    AddNameRows(rows);
    AddPenRows(rows, style_of(Style::ANGLE).logpen().color);
    AddPointRows(rows);
    add_angle_rows(rows, GetMeasures().angle);
    if (needed_ != 4 || !IsComplete()) return;
    const QString name = lintavo_string("ids_layer_intersection");
    if (const auto p = crossing()) {
      AddPointRow(rows, name, *p, false);
    } else {
      rows.calculation.push_back({name, lintavo_string("ids_layer_na")});
    }
  }

 protected:
  void Draw(Drawing& d) const override {
    d.pen(logpen);
    if (needed_ == 3) {
      d.polygon(points, false);
      return;
    }
    if (points.size() > 1) d.line(first().a, first().b);
    if (!IsComplete()) return;
    d.line(second().a, second().b);
    const auto p = crossing();
    if (!p) return;
    d.part(Drawing::kDecoration);
    d.pen({.style = LineStyle::Dot, .width = logpen.width, .color = logpen.color});
    for (const Line& l : {first(), second()}) {
      if (!reaches(l, *p)) d.line(nearer_end(l, *p), *p);
    }
  }
  std::optional<LabelText> GetLabel() const override {
    if (!IsComplete()) return std::nullopt;
    QString text = pair_text(GetMeasures().angle, angle_factor(g_angle_unit));
    if (g_layer_settings.DrawSize_Unit) text += angle_symbol(g_angle_unit);
    if (needed_ == 3) {  // on the other side of the arms
      const PointD v = points[1], a = points[0] - v, b = points[2] - v;
      const bool arms_below = a.y * length(b) + b.y * length(a) > 0;
      return LabelText{.text = text, .anchor = v, .place = arms_below ? TextPlace::Above : TextPlace::Below};
    }
    const auto p = crossing();
    const auto far = line_intersection(first(), second());
    return LabelText{.text = text,
                     .anchor = p     ? *p
                               : far ? nearer_end(first(), *far)
                                     : first().a,
                     .place = TextPlace::Above};
  }
  size_t PointsNeeded() const override { return needed_; }
  bool MovesFreely() const override { return true; }

  // The form with three points has no mark of its own: records are told apart by their size.
  void WriteTail(platform::ByteWriter& out) const override {
    for (size_t i = 0; i < 4; ++i) {
      if (i == 3 && needed_ == 3) break;
      if (i == 3) out.u8(1);
      write_point(out, i < points.size() ? points[i] : PointD{});
    }
  }
  bool ReadTail(platform::ByteReader& in, const Corners&, uint32_t size, int version) override {
    points.clear();
    for (int i = 0; i < 3; ++i) points.push_back(read_point(in));
    needed_ = size == (version < 4 ? 84u : 221u) ? 3 : 4;
    if (needed_ == 3) return true;
    in.skip(1);
    points.push_back(read_point(in));
    return true;
  }

 private:
  Line first() const { return {points[0], points[1]}; }
  Line second() const { return {points[2], points[3]}; }
  // Where the lines meet, when that is on the image.
  std::optional<PointD> crossing() const {
    const auto p = line_intersection(first(), second());
    if (!p || !layer) return std::nullopt;
    const Rect32& image = layer->set.imageBounds();
    const bool inside = p->x >= image.left && p->x <= image.right && p->y >= image.top && p->y <= image.bottom;
    return inside ? p : std::nullopt;
  }

  size_t needed_;  // 3 or 4 points
};

}  // namespace

std::unique_ptr<Shape> make_angle(bool four_points) {
  return std::make_unique<Angle>(four_points);
}

}  // namespace measure
