// Circles: by centre and radius, two or three points; an arc; an annulus; and two circles measured against each other.
#include <algorithm>

#include "app/measure/geometry.h"
#include "app/measure/settings.h"
#include "app/measure/shapes.h"
#include "lintavo/lintavo.h"

namespace measure {
namespace {

constexpr double kPi = std::numbers::pi;

Style style_for(int sub_kind) {
  return sub_kind < CircleArc        ? Style::CIRCLE
         : sub_kind == CircleArc     ? Style::ARC
         : sub_kind == CircleAnnulus ? Style::ANNULUS
                                     : Style::TWOCIRCLE;
}

struct Arc {
  Ring ring;
  double from, sweep;  // radians, clockwise on the screen
  PointD start, end;
};

class Circle final : public Shape {
 public:
  explicit Circle(int sub_kind) : Shape(kKindCircle, style_for(sub_kind)), subKind_(sub_kind) {}

  ShapeKind GetKind() const override {
    return subKind_ < CircleArc        ? kKindCircle
           : subKind_ == CircleArc     ? kKindArc
           : subKind_ == CircleAnnulus ? kKindAnnulus
                                       : kKindTwoCircles;
  }
  bool IsComplete() const override { return points.size() == PointsNeeded(); }

  Measures GetMeasures() const override {
    Measures m;
    const double f = pixels_per_unit();
    const auto first = ring(0), second = ring(1);
    if (const auto a = arc()) {
      m.position = value(a->ring.centre);
      m.sheet3[0] = 2 * a->ring.radius / f;
      m.sheet5[0] = a->ring.radius * a->sweep / f;
      m.angle[0] = a->sweep;
      m.sheet7 = value(a->start);
      m.sheet8 = value(a->end);
      return m;
    }
    if (subKind_ == CircleArc) return m;
    const std::optional<Ring> rings[] = {first, second};
    for (size_t i = 0; i < 2; ++i) {
      if (!rings[i]) continue;
      const double r = rings[i]->radius / f;
      m.sheet3[i] = 2 * r;
      m.sheet4[i] = kPi * r * r;
      m.sheet5[i] = 2 * kPi * r;
    }
    if (subKind_ == CircleAnnulus) {
      m.sheet4 = {};
      if (first && second)
        m.sheet4[0] = std::abs(kPi * (first->radius * first->radius - second->radius * second->radius)) / (f * f);
    }
    if (!is_pair()) {
      if (first) m.position = value(first->centre);
      return m;
    }
    if (first) m.sheet7 = value(first->centre);
    if (second) m.sheet8 = value(second->centre);
    if (!first || !second) {
      m.sheet3 = m.sheet4 = {};  // only both together stand in the list
      return m;
    }
    m.points = {*m.sheet7, *m.sheet8};
    m.sheet9 = distance(*m.sheet7, *m.sheet8);
    m.angle[0] = line_direction_angle(first->centre, second->centre);
    return m;
  }

  // Behind the placed points come the centres that follow from them.
  std::vector<PointD> GetHandles() const override {
    std::vector<PointD> handles = Shape::GetHandles();
    for (const Centre& c : computed_centres()) handles.push_back(c.at);
    return handles;
  }
  void MoveHandleTo(int handle, PointD to, bool ctrl) override {
    const size_t i = static_cast<size_t>(handle) - 1;
    std::optional<Centre> held;
    if (i >= points.size()) {
      const auto centres = computed_centres();
      if (i - points.size() >= centres.size()) return;
      held = centres[i - points.size()];
    } else if (((subKind_ == CircleCenterRadius || subKind_ == CircleAnnulus) && i == 0) ||
               (subKind_ == TwoCirclesCenterRadius && i % 2 == 0)) {
      held = Centre{points[i], is_pair() ? static_cast<int>(i / 2) : -1};
    }
    if (!held) return Shape::MoveHandleTo(handle, to, ctrl);
    const PointD by = on_pixel(to - held->at);
    if (held->part < 0) {
      MoveBy(by);
    } else {
      MoveExtraHandle(by, held->part);
    }
  }

  void GetPropertyRows(PropertyRows& rows) const override {
    const KindStyle& style = style_of(style_for(subKind_));
    AddNameRows(rows);
    AddPenRows(rows, style.logpen().color);
    if (subKind_ != CircleArc) AddBrushRows(rows, style.colour(Field::logbrush_color));

    const Measures m = GetMeasures();
    const auto add = [&](const char* key, const QString& text) { AddTextRow(rows, lintavo_string(key), text); };
    const auto point = [](const std::optional<PointD>& p) { return p ? point_text(*p) : QString(); };
    if (is_pair()) {
      const auto both = [&](const char* key, auto text) {
        for (int i = 0; i < 2; ++i) {
          const auto r = ring(i);
          AddTextRow(rows, lintavo_string(key) + '.' + QString::number(i + 1), r ? text(*r) : QString());
        }
      };
      const double f = pixels_per_unit();
      both("ids_layer_center", [&](Ring r) { return point_text(value(r.centre)); });
      both("ids_layer_sheet3", [&](Ring r) { return number_text(2 * r.radius / f); });
      both("ids_layer_perimeter", [&](Ring r) { return number_text(2 * kPi * r.radius / f); });
      both("ids_layer_sheet4", [&](Ring r) { return number_text(kPi * r.radius * r.radius / (f * f)); });
      add("ids_layer_sheet9", m.sheet9 ? number_text(*m.sheet9) : QString());
      if (m.sheet9) {
        add_slope_row(rows, ring(0)->centre - ring(1)->centre);
        add_angle_rows(rows, m.angle);
      }
    } else {
      add("ids_layer_center", point(m.position));
      add("ids_layer_sheet3", pair_text(m.sheet3));
      add(subKind_ == CircleArc ? "ids_layer_arclength" : "ids_layer_perimeter", pair_text(m.sheet5));
      if (subKind_ == CircleArc) {
        add_angle_rows(rows, m.angle);
      } else {
        add("ids_layer_sheet4", pair_text(m.sheet4));
      }
    }

    AddPointRows(rows);
    if (subKind_ == CircleCenterRadius || subKind_ == CircleAnnulus) {
      rows.coordinates[0].label = lintavo_string("ids_layer_center");
      for (size_t i = 1; i < points.size(); ++i) {
        rows.coordinates[i].label = subKind_ == CircleCenterRadius
                                        ? lintavo_string("ids_layer_point")
                                        : format_text(lintavo_string("ids_layer_pointname"), static_cast<int>(i));
      }
    }
  }

 protected:
  size_t PointsNeeded() const override {
    static constexpr size_t kPoints[] = {2, 2, 3, 3, 3, 4, 6};
    return kPoints[subKind_];
  }
  bool MovesFreely() const override { return true; }
  std::vector<size_t> PartPoints(int part) const override {
    std::vector<size_t> moved;
    const size_t each = subKind_ == TwoCirclesCenterRadius ? 2 : 3, first = part == 0 ? 0 : each;
    for (size_t i = first; i < std::min(first + each, points.size()); ++i) moved.push_back(i);
    return moved;
  }

  void Draw(Drawing& d) const override {
    d.pen(logpen);
    const auto first = ring(0), second = ring(1);
    if (const auto a = arc()) return d.arc(a->ring.centre, a->ring.radius, a->from, a->sweep);
    if (subKind_ == CircleArc) return draw_point_chain(d, 0, 3);
    if (subKind_ == CircleAnnulus) {
      if (first && second) {
        d.fill(bBrush, logbrush);
        d.ring(first->centre, first->radius, second->radius);
      } else if (first) {
        d.ellipse(first->centre, first->radius, first->radius);
      }
      return;
    }
    d.fill(bBrush, logbrush);
    const std::optional<Ring> rings[] = {first, second};
    for (int i = 0; i < (is_pair() ? 2 : 1); ++i) {
      if (is_pair()) d.part(i);
      if (rings[i]) {
        d.ellipse(rings[i]->centre, rings[i]->radius, rings[i]->radius);
      } else if (subKind_ != TwoCirclesCenterRadius) {
        draw_point_chain(d, static_cast<size_t>(i) * 3, 3);
      }
    }
    d.part(Drawing::kWhole);
    if (is_pair()) {
      if (first && second) d.line(first->centre, second->centre);
    } else if (first) {
      d.part(Drawing::kDecoration);
      const PointD end = points.back();
      d.line(first->centre * 2 - end, end);  // a diameter
    }
  }

  std::optional<LabelText> GetLabel() const override {
    if (!IsComplete()) return std::nullopt;
    const Measures m = GetMeasures();
    const auto first = ring(0), second = ring(1);
    if (subKind_ == CircleArc)
      return LabelText{
          .text = m.sheet5[0] ? length_text(*m.sheet5[0]) : QString(), .anchor = points[0], .place = TextPlace::Above};
    if (is_pair()) {
      if (!first || !second) return std::nullopt;
      return LabelText{.text = length_text(*m.sheet9),
                       .anchor = middle(first->centre, second->centre),
                       .place = place_beside(second->centre - first->centre)};
    }
    if (subKind_ == CircleAnnulus) {  // its sizes have labels of their own; the name stands above the larger circle
      const double top = std::max(first->radius, second->radius);
      return LabelText{.anchor = first->centre - PointD{0, top}, .place = TextPlace::Above};
    }
    const PointD anchor = first ? first->centre : (points[0] + points[1] + points[2]) * (1.0 / 3);
    return LabelText{.text = first ? size_text(first->radius) : QString(), .anchor = anchor, .place = TextPlace::Above};
  }

  void AddLabels(Drawing& d, std::vector<LabelText>& texts) const override {
    if (subKind_ != CircleAnnulus) return;
    for (int i = 0; i < 2; ++i) {
      const auto r = ring(i);
      if (!r) continue;
      const PointD rim = points[static_cast<size_t>(i) + 1];
      d.line(label == kLabelRadius ? r->centre : r->centre * 2 - rim, rim);
      texts.push_back({.index = i + 1,
                       .text = size_text(r->radius),
                       .anchor = r->centre,
                       .place = i == 0 ? TextPlace::Above : TextPlace::Below});
    }
  }

  void WriteTail(platform::ByteWriter& out) const override {
    out.i32(subKind_);
    const auto write = [&](size_t place) {
      const size_t i = index_of_place(place);
      write_point(out, i < points.size() ? points[i] : PointD{});
    };
    for (size_t place = 0; place < 3; ++place) write(place);
    out.i32(subKind_ < CircleThreePoints ? 0 : static_cast<int>(points.size()));
    for (size_t place = 3; place < 6; ++place) write(place);
    write_point(out, labelOffset[1]);
    write_point(out, labelOffset[2]);
  }
  bool ReadTail(platform::ByteReader& in, const Corners&, uint32_t, int version) override {
    subKind_ = in.i32();
    if (subKind_ < CircleCenterRadius || subKind_ > TwoCirclesThreePoints) return false;
    PointD stored[6]{};
    for (int place = 0; place < 3; ++place) stored[place] = read_point(in);
    const int count = in.i32();
    for (int place = 3; place < 6 && version >= 2; ++place) stored[place] = read_point(in);
    if (version >= 4) {
      labelOffset[1] = read_point(in);
      labelOffset[2] = read_point(in);
    }
    const size_t needed = PointsNeeded();
    points.assign(
        subKind_ < CircleThreePoints ? 2 : static_cast<size_t>(std::clamp(count, 2, static_cast<int>(needed))), {});
    for (size_t place = 0; place < 6; ++place) {
      if (const size_t i = index_of_place(place); i < points.size()) points[i] = stored[place];
    }
    return true;
  }

 private:
  struct Centre {
    PointD at;
    int part;  // what it moves; -1: all
  };

  bool is_pair() const { return subKind_ >= TwoCirclesCenterRadius; }
  // Records have three places for each of two circles; the second circle by centre and radius uses 3 and 4.
  size_t index_of_place(size_t place) const {
    if (subKind_ != TwoCirclesCenterRadius) return place;
    static constexpr size_t kIndex[] = {0, 1, 99, 2, 3, 99};
    return kIndex[place];
  }

  std::optional<Ring> through(size_t first) const {
    if (points.size() < first + 3) return std::nullopt;
    return circle_through_points(points[first], points[first + 1], points[first + 2]);
  }
  std::optional<Ring> around(size_t centre, size_t rim) const {
    if (points.size() <= std::max(centre, rim)) return std::nullopt;
    return Ring{points[centre], distance(points[centre], points[rim])};
  }
  // The first or the second circle, as far as its points are placed.
  std::optional<Ring> ring(int which) const {
    switch (subKind_) {
      case CircleCenterRadius:
        return which == 0 ? around(0, 1) : std::nullopt;
      case CircleTwoPoints: {
        if (which != 0 || points.size() < 2) return std::nullopt;
        const PointD a = points[0], b = points[1];
        return Ring{middle(a, b), distance(a, b) / 2};
      }
      case CircleAnnulus:
        return around(0, static_cast<size_t>(which) + 1);
      case TwoCirclesCenterRadius:
        return around(static_cast<size_t>(which) * 2, static_cast<size_t>(which) * 2 + 1);
      case TwoCirclesThreePoints:
        return through(static_cast<size_t>(which) * 3);
      default:
        return which == 0 ? through(0) : std::nullopt;
    }
  }
  std::vector<Centre> computed_centres() const {
    std::vector<Centre> centres;
    if (subKind_ != CircleTwoPoints && subKind_ != CircleThreePoints && subKind_ != TwoCirclesThreePoints)
      return centres;
    for (int i = 0; i < 2; ++i) {
      if (const auto r = ring(i)) centres.push_back({r->centre, is_pair() ? i : -1});
    }
    return centres;
  }

  // The way from one end to the other that passes the point between.
  std::optional<Arc> arc() const {
    if (subKind_ != CircleArc) return std::nullopt;
    const auto r = through(0);
    if (!r) return std::nullopt;
    const auto direction = [&](size_t i) {
      const PointD to = points[i] - r->centre;
      return std::atan2(to.y, to.x);
    };
    const auto turn = [](double from, double to) { return to < from ? to - from + 2 * kPi : to - from; };
    const double first = direction(0), between = direction(1), last = direction(2);
    const PointD a = points[0], b = points[2];
    if (turn(first, between) <= turn(first, last)) return Arc{*r, first, turn(first, last), a, b};
    return Arc{*r, last, turn(last, first), b, a};
  }

  QString size_text(double radius) const {
    const double r = radius / pixels_per_unit();
    switch (label) {
      case kLabelPerimeter:
        return length_text(2 * kPi * r);
      case kLabelRadius:
        return length_text(r);
      case kLabelDiameter:
        return length_text(2 * r);
      default:
        return subKind_ == CircleAnnulus && label != kLabelArea ? length_text(2 * r) : area_text(kPi * r * r);
    }
  }

  // The placed points of a circle that isn't one yet.
  void draw_point_chain(Drawing& d, size_t first, size_t count) const {
    if (first < points.size())
      d.polygon(std::span(points).subspan(first, std::min(count, points.size() - first)), false);
  }

  int subKind_;
};

}  // namespace

std::unique_ptr<Shape> make_circle(int sub_kind) {
  return std::make_unique<Circle>(sub_kind);
}

}  // namespace measure
