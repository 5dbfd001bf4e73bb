// A marked point: a small upright cross, measured by its position.
#include "app/measure/shapes.h"
#include "lintavo/lintavo.h"

namespace measure {
namespace {

class Point final : public Shape {
 public:
  explicit Point(const Tool& tool) : Shape(tool), len_(style()[Field::len]) { points = {{}}; }

  Measures GetMeasures() const override {
    const PointD p = value(points[0]);
    return {.points = {p}, .position = p};
  }
  bool IsInsideRect(QRectF image) const override {
    return Shape::IsInsideRect(image.adjusted(len_, len_, -len_, -len_));
  }
  void Grow(double by) override { len_ *= by; }
  void GetPropertyRows(PropertyRows& rows) const override {
    rows.add_label_kind(label, GetKind());
    rows.add_number(kItemSize, round_int(len_), 2, 16);
    rows.add_colour(kItemLineColour, logpen.color, style().logpen().color);
    rows.coordinates = {{.points = points}};
    AddPointRow(rows, lintavo_string("ids_layer_position"), points[0]);
  }

 protected:
  void Draw(Drawing& d) const override {
    const PointD p = points[0];
    d.area(p - PointD{len_, len_}, p + PointD{len_, len_});
    d.pen(logpen);
    d.line(p - PointD{0, len_}, p + PointD{0, len_});
    d.line(p - PointD{len_, 0}, p + PointD{len_, 0});
  }
  std::optional<LabelText> GetLabel() const override {
    const PointD p = points[0];
    QString text = point_text(value(p));
    return LabelText{.text = with_unit(text), .anchor = p - PointD{0, len_}, .place = TextPlace::Above};
  }
  bool Apply(const AppearanceRow& row) override {
    if (row.id != kItemSize) return Shape::Apply(row);
    len_ = row.number();
    return true;
  }
  Corners RecordBounds() const override { return {points[0], points[0]}; }
  void WriteTail(platform::ByteWriter& out) const override { out.i32(round_int(len_)); }
  bool ReadTail(platform::ByteReader& in, const Corners& bounds, int) override {
    points = {bounds[0]};
    len_ = std::clamp(in.i32(), 0, kLargest);
    return true;
  }

 private:
  double len_;  // length of each of the cross's four arms, in image pixels
};

}  // namespace

std::unique_ptr<Shape> make_point(const Tool& tool) {
  return std::make_unique<Point>(tool);
}

}  // namespace measure
