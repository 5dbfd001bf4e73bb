// Two circles, with their sizes and with the distance and direction from one centre to the other. Each is drawn by
// centre and radius, or by three points.
#include <algorithm>

#include "app/measure/shapes.h"
#include "lintavo/lintavo.h"

namespace measure {
namespace {

constexpr double kPi = std::numbers::pi;

class TwoCircles final : public Shape {
 public:
  explicit TwoCircles(const Tool& tool) : Shape(tool) {}

  Measures GetMeasures() const override {
    Measures m;
    const double f = pixels_per_unit();
    const auto first = ring(0), second = ring(1);
    if (first) m.start = value(first->centre);
    if (second) m.end = value(second->centre);
    for (size_t i = 0; i < 2; ++i) {
      if (const auto& r = i == 0 ? first : second) m.lengths[i] = 2 * kPi * r->radius / f;
    }
    if (!first || !second) return m;
    m.diameters = {2 * first->radius / f, 2 * second->radius / f};
    m.areas = {kPi * first->radius * first->radius / (f * f), kPi * second->radius * second->radius / (f * f)};
    m.points = {*m.start, *m.end};
    m.distance[0] = distance(*m.start, *m.end);
    m.angle[0] = line_direction_angle(first->centre, second->centre);
    return m;
  }

  // Returns the handles of all placed points, followed by those of computed centres. Dragging a centre moves its
  // circle.
  std::vector<PointD> GetHandles() const override {
    std::vector<PointD> handles = Shape::GetHandles();
    for (const int i : computed_centres()) handles.push_back(ring(i)->centre);
    return handles;
  }
  void MoveHandleTo(int handle, PointD to, bool ctrl) override {
    const size_t i = static_cast<size_t>(handle) - 1;
    if (i >= points.size()) {
      const std::vector<int> centres = computed_centres();
      if (i - points.size() >= centres.size()) return;
      const int circle = centres[i - points.size()];
      MoveExtraHandle(on_pixel(to - ring(circle)->centre), circle);
    } else if (by_radius() && i % 2 == 0) {
      MoveExtraHandle(on_pixel(to - points[i]), static_cast<int>(i / 2));
    } else {
      Shape::MoveHandleTo(handle, to, ctrl);
    }
  }

  void GetPropertyRows(PropertyRows& rows) const override {
    AddNameRows(rows);
    AddPenRows(rows, style().logpen().color);
    AddBrushRows(rows, style().colour(Field::logbrush_color));

    const Measures m = GetMeasures();
    const double f = pixels_per_unit();
    const auto both = [&](const char* key, auto text) {
      for (int i = 0; i < 2; ++i) {
        const auto r = ring(i);
        AddTextRow(rows, lintavo_string(key) + '.' + QString::number(i + 1), r ? text(*r) : QString());
      }
    };
    both("ids_layer_center", [&](Ring r) { return point_text(value(r.centre)); });
    both("ids_layer_sheet3", [&](Ring r) { return number_text(2 * r.radius / f); });
    both("ids_layer_perimeter", [&](Ring r) { return number_text(2 * kPi * r.radius / f); });
    both("ids_layer_sheet4", [&](Ring r) { return number_text(kPi * r.radius * r.radius / (f * f)); });
    AddTextRow(rows, lintavo_string("ids_layer_sheet9"), pair_text(m.distance));
    if (m.distance[0]) {
      add_slope_row(rows, ring(0)->centre - ring(1)->centre);
      add_angle_rows(rows, m.angle);
    } else if (!by_radius()) {
      for (const char* key : {"ids_layer_slope", "ids_layer_angle"}) AddTextRow(rows, lintavo_string(key), {});
    }
    AddPointRows(rows);
  }

 protected:
  bool MovesFreely() const override { return true; }
  std::vector<size_t> PartPoints(int circle) const override {
    std::vector<size_t> moved;
    const size_t first = circle == 0 ? 0 : each();
    for (size_t i = first; i < std::min(first + each(), points.size()); ++i) moved.push_back(i);
    return moved;
  }

  void Draw(Drawing& d) const override {
    d.pen(logpen);
    d.fill(bBrush, logbrush);
    for (int i = 0; i < 2; ++i) {
      d.part(i);
      const size_t first = static_cast<size_t>(i) * each();
      if (const auto r = ring(i)) {
        d.ellipse(r->centre, r->radius, r->radius);
      } else if (first + 1 < points.size()) {  // points are missing, or all lie on one line
        d.polygon(std::span(points).subspan(first, std::min(each(), points.size() - first)), false);
      }
    }
    d.part(Drawing::kWhole);
    if (ring(0) && ring(1)) d.line(ring(0)->centre, ring(1)->centre);
  }

  std::optional<LabelText> GetLabel() const override {
    const auto first = ring(0), second = ring(1);
    if (!IsComplete() || !first || !second) return std::nullopt;
    const PointD mid = middle(first->centre, second->centre);
    return LabelText{.text = length_text(*GetMeasures().distance[0]),
                     .anchor = mid,
                     .place = place_beside(second->centre - first->centre),
                     .displaced_from = TextSpot{mid, TextPlace::Centred}};
  }

  // The record is like that of the shapes in circle.cpp, with room for three points of each circle.
  void WriteTail(platform::ByteWriter& out) const override {
    const auto write = [&](size_t circle) {
      for (size_t i = 0; i < 3; ++i) {
        const size_t at = circle * each() + i;
        write_point(out, i < each() && at < points.size() ? points[at] : PointD{});
      }
    };
    write(0);
    out.i32(static_cast<int>(points.size()));
    write(1);
    write_point(out, labelOffset[1]);
    write_point(out, labelOffset[2]);
  }
  bool ReadTail(platform::ByteReader& in, const Corners&, int version) override {
    points.clear();
    const auto read = [&] {
      for (size_t i = 0; i < 3; ++i) {
        const PointD p = read_point(in);
        if (i < each()) points.push_back(p);
      }
    };
    read();
    const int count = in.i32();
    if (version >= 2) read();
    points.resize(static_cast<size_t>(std::clamp(count, 2, static_cast<int>(2 * each()))));
    if (version >= 4) {
      labelOffset[1] = read_point(in);
      labelOffset[2] = read_point(in);
    }
    return true;
  }

 private:
  bool by_radius() const { return sub_kind() == TwoCirclesCenterRadius; }
  size_t each() const { return by_radius() ? 2 : 3; }  // returns how many points each circle has
  // Returns one of the two circles, or nothing while points are missing or if three points lie on one line.
  std::optional<Ring> ring(int which) const {
    const size_t first = static_cast<size_t>(which) * each();
    return by_radius() ? ring_around(points, first, first + 1) : ring_through(points, first);
  }
  std::vector<int> computed_centres() const {
    std::vector<int> circles;
    for (const int i : {0, 1}) {
      if (!by_radius() && ring(i)) circles.push_back(i);
    }
    return circles;
  }
};

}  // namespace

std::unique_ptr<Shape> make_two_circles(const Tool& tool) {
  return std::make_unique<TwoCircles>(tool);
}

}  // namespace measure
