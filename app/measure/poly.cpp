// The shapes that consist of a list of vertices: the closed polygon, and two open curves, one drawn by hand and one
// placed point by point.

#include "app/measure/shapes.h"
#include "lintavo/lintavo.h"

namespace measure {
namespace {

constexpr size_t kVertexLimit = 32768;  // the largest number of vertices; readers of stored layers refuse more
constexpr double kFreehandStep = 9;     // least distance between two vertices of a freehand curve, in image pixels

class Poly final : public Shape {
 public:
  explicit Poly(const Tool& tool) : Shape(tool) {}

  bool IsComplete() const override { return points.size() >= 2; }
  Measures GetMeasures() const override {
    Measures m;
    const double f = pixels_per_unit();
    m.lengths[0] = path_length() / f;
    if (type != kKindPolygon || points.empty()) return m;
    PointD sum;
    for (const PointD& p : points) sum = sum + p;
    m.position = sum * (1 / (f * static_cast<double>(points.size())));
    if (points.size() > 2) m.areas[0] = area() / (f * f);
    return m;
  }
  std::vector<PointD> GetHandles() const override {
    std::vector<PointD> handles = Shape::GetHandles();
    if (type == kKindFreehand && handles.size() > 1) handles.resize(1);
    return handles;
  }

  // The last vertex follows the mouse, except in a freehand curve. For such a curve AddCreatePoint is called at each
  // movement: it adds a vertex, and first removes the last one if that is too close to the one before.
  void TrackCreate(PointD p) override {
    if (type != kKindFreehand) Shape::TrackCreate(p);
  }
  bool AddCreatePoint(PointD p) override {
    if (type != kKindFreehand) {
      TrackCreate(p);
    } else if (points.size() > 1 && distance(points.end()[-2], points.back()) < kFreehandStep) {
      points.pop_back();
    }
    if (points.size() < kVertexLimit) points.push_back(p);
    Changed();
    return true;
  }
  bool EndCreate() override {
    // The last vertex still follows the mouse and doesn't count, except in a freehand curve.
    const size_t moving = type != kKindFreehand;
    if (points.size() < 3 + moving) return false;
    points.resize(points.size() - moving);
    Changed();
    return true;
  }
  void RemoveVertex(int handle) override {
    if (type != kKindPolygon || points.size() < 4 || handle < 1 || static_cast<size_t>(handle) > points.size()) return;
    points.erase(points.begin() + (handle - 1));
    Changed();
  }

  void SetCoordinate(int, CoordinateRow row, Axis) override {
    if (type != kKindPolygon || row.points.size() != points.size() || row.points == points) return;
    points = std::move(row.points);
    Changed();
  }
  void GetPropertyRows(PropertyRows& rows) const override {
    AddNameRows(rows);
    AddPenRows(rows, style().logpen().color);
    const Measures m = GetMeasures();
    if (type != kKindPolygon) return AddTextRow(rows, lintavo_string("ids_layer_sheet5"), pair_text(m.lengths));
    AddBrushRows(rows, style().colour(Field::logbrush_color));
    AddTextRow(rows, lintavo_string("ids_layer_perimeter"), pair_text(m.lengths));
    AddTextRow(rows, lintavo_string("ids_layer_sheet4"), pair_text(m.areas));
    if (!points.empty()) rows.coordinates = {{.points = points, .list = true}};
  }

 protected:
  void Draw(Drawing& d) const override {
    d.pen(logpen);
    d.fill(bBrush, logbrush);
    d.polygon(points, type == kKindPolygon);
    if (type != kKindFreehand) return;
    d.part(Drawing::kDecoration);
    d.hairline(logpen.color);
    d.crosses(points);
  }
  std::optional<LabelText> GetLabel() const override {
    if (points.empty()) return std::nullopt;
    const Measures m = GetMeasures();
    QString size;
    if (label == kLabelPerimeter || label == kLabelLength) {
      if (points.size() > (type == kKindPolygon ? 2u : 1u)) size = length_text(*m.lengths[0]);
    } else if (m.areas[0]) {
      size = area_text(*m.areas[0]);
    }
    return LabelText{.text = size, .anchor = points[0], .place = TextPlace::BelowLeft};
  }
  bool MovesFreely() const override { return true; }

  Corners RecordBounds() const override { return points.empty() ? Corners{} : box_around(points); }
  void WriteTail(platform::ByteWriter& out) const override {
    out.i32(static_cast<int>(points.size()));
    for (const PointD& p : points) {
      if (type == kKindFreehand) {
        out.i16(static_cast<int16_t>(rounded(p).x));
        out.i16(static_cast<int16_t>(rounded(p).y));
      } else {
        write_point(out, p);
      }
    }
  }
  bool ReadTail(platform::ByteReader& in, const Corners& bounds, int version) override {
    const uint32_t count = in.u32();
    const bool small = type == kKindFreehand && version >= 6;
    if (count > kVertexLimit || in.left() < count * (small ? 4u : 8u)) return false;
    // Freehand curves store only the lower 16 bits of each coordinate. On larger images the upper bits follow from the
    // bounds, which are stored in full.
    const auto widened = [](int v, int low, int high) {
      const int turns = (low - v + 65535) >> 16;  // how many times 65536 must be added to reach the bounds
      const int wide = v + turns * 65536;
      return v >= low && v <= high ? v : wide >= low && wide <= high ? wide : v;
    };
    const Point32 low = rounded(bounds[0]), high = rounded(bounds[1]);
    points.reserve(count);
    for (uint32_t i = 0; i < count; ++i) {
      if (small) {
        const int x = in.i16(), y = in.i16();
        points.push_back(exact({widened(x, low.x, high.x), widened(y, low.y, high.y)}));
      } else {
        points.push_back(read_point(in));
      }
    }
    return true;
  }

 private:
  double path_length() const {
    double sum = 0;
    for (size_t i = 1; i < points.size(); ++i) sum += distance(points[i - 1], points[i]);
    if (type == kKindPolygon && points.size() > 2) sum += distance(points.back(), points.front());
    return sum;
  }
  double area() const {
    double sum = 0;
    const PointD first = points[0];
    for (size_t i = 2; i < points.size(); ++i) sum += cross(points[i - 1] - first, points[i] - first);
    return std::abs(sum) / 2;
  }
};

}  // namespace

std::unique_ptr<Shape> make_poly(const Tool& tool) {
  return std::make_unique<Poly>(tool);
}

}  // namespace measure
