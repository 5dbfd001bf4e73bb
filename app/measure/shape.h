// Measurement objects. A shape lives in one layer, knows its points in image pixels, draws itself, can be dragged, and
// tells its measured values in the current length unit.
// User-interface thread only. Layers own shapes; whoever holds one across a dialog keeps its serial number and asks
// find_shape() afterwards.
#pragma once
#include <QRectF>
#include <QString>
#include <QTransform>
#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "app/base/units.h"
#include "app/measure/drawing.h"
#include "app/measure/geometry.h"
#include "app/measure/notify.h"
#include "app/measure/property_rows.h"
#include "app/measure/tools.h"

class QWidget;

namespace measure {

class CLayer;
class CLayerSet;
class Shape;

std::span<const LabelKind> allowed_label_kinds(ShapeKind);  // the first one replaces any other; empty: no label
QString label_kind_text(LabelKind);

// Measured values in the current length unit (image pixels without calibration), angles in radians. Pairs: the second
// one may be missing.
struct Measures {
  using Pair = std::array<std::optional<double>, 2>;
  // For relations: ends of the first and second line, or the centres of two circles.
  std::vector<PointD> points;
  std::optional<PointD> position, start, end;
  Pair diameters, areas, lengths, angle, distance, width, height;
};

// The points of a shape, for the line profile.
struct ShapeGeometry {
  ShapeKind kind = kKindNone;  // none: it isn't complete
  std::vector<Point32> points;
  QString name;
};

// Keeps a moving box from leaving the limit: a box that sticks out may stay there, but not go further out. False:
// nothing is left of the move.
bool clamp_move(PointD& delta, const Corners& moving, const Rect32& limit);

struct TextSpot {
  PointD at;  // image pixels
  TextPlace place;
};
constexpr PointD kRightOfLine{4, 0};

struct LabelText {
  int index = 0;  // which displacement belongs to it
  QString text;
  PointD anchor;  // image pixels
  TextPlace place = TextPlace::Centred;
  // The origin of displacements, if it is another spot: stored layers count from there.
  std::optional<TextSpot> displaced_from;
};

inline double growth(const QTransform& moved) {
  return std::sqrt(std::abs(moved.determinant()));
}
PointD snapped(PointD);  // on whole pixels if it nearly is: a turn and its undo give the very same point

class Shape {
 public:
  virtual ~Shape();
  Shape& operator=(const Shape&) = delete;

  const ShapeKind type;   // of its record, never changes
  const uint64_t serial;  // never used again

  // Image pixels, in the order in which they were placed. Whole ones, unless the image was resized since.
  std::vector<PointD> points;
  LogPen logpen;
  bool bPen = false;    // a text's frame
  bool bBrush = false;  // filled
  ColorRef logbrush = 0;
  LabelKind label = kLabelNone;
  std::array<PointD, 3> labelOffset{};  // from their anchors; the main label's comes first
  QString name;                         // the user's; 63 characters at most
  CLayer* layer = nullptr;

  ShapeKind GetKind() const { return tool_->kind; }
  const Tool& tool() const { return *tool_; }
  QString GetName() const;  // the user's name, else the automatic one ("L2"), else empty
  void SetName(const QString&);
  virtual bool IsComplete() const { return points.size() == tool_->points; }  // all points are placed

  virtual Measures GetMeasures() const { return {}; }
  virtual ShapeGeometry GetGeometry() const;
  bool is_calibrated() const;      // values are in the current unit, not in pixels
  double pixels_per_unit() const;  // 1 without calibration

  // Mouse. Handles count from 1. Points are in image pixels and are moved into the image.
  virtual std::vector<PointD> GetHandles() const;
  virtual Qt::CursorShape GetHandleCursor(int handle) const;
  int HitTestHandle(PointD image, double scale) const;  // 0: none
  bool HitTest(PointD image) const;
  int HitTestExtraHandle(PointD image) const;  // the part under the point, -1: none
  int HitTestLabel(PointD image) const;        // index of the label, -1: none
  virtual bool IsInsideRect(QRectF image) const;
  virtual void BeginHandleDrag(int /*handle*/, bool /*ctrl*/) {}
  virtual void MoveHandleTo(int handle, PointD, bool ctrl);
  bool CanMove(PointD& delta) const;  // shortens it to what the image has room for; false: nothing is left
  void MoveBy(PointD delta);
  void MoveExtraHandle(PointD delta, int part);
  void MoveLabelBy(PointD delta, int index);

  void StartAt(PointD);  // the first click
  // While it is being drawn: the last point follows the mouse; a click fixes it and starts the next one, or gives false
  // when the shape is complete.
  virtual void TrackCreate(PointD);
  virtual bool AddCreatePoint(PointD);
  virtual bool EndCreate() { return false; }  // no more points come; false: it needs more, and nothing has changed
  virtual void RemoveVertex(int /*handle*/) {}

  // Properties pane. By value: an edit tells the pane at once, which then fills its rows anew.
  virtual void GetPropertyRows(PropertyRows&) const = 0;
  bool SetProperty(AppearanceRow);
  virtual void SetCoordinate(int row, CoordinateRow, Axis typed);
  // Its dialog, where it has one. False: cancelled, or the shape is gone.
  virtual bool EditProperties(QWidget* /*parent*/) { return false; }

  void Write(platform::ByteWriter&) const;  // its stored form
  // The image was cropped, resized, flipped or turned: the shape stays on its object. Tells nobody.
  virtual void Follow(const QTransform& moved);
  virtual void Grow(double by) { logpen.width *= by; }  // its lines and letters alone

  // Its lines and labels at the zoom of the last layout, kept by the layer set.
  struct PlacedLabel {
    int index;
    QString text;
    QRectF rect;
    QPointF baseline;
    QPointF shift;  // from where its displacement would put it
  };
  struct Layout {
    explicit Layout(const Look& look) : drawing(look), label_lines(look) {}
    Drawing drawing, label_lines;
    std::vector<PlacedLabel> labels;
    QRectF area;  // all of it, handles too
  };
  Layout LayOut(const Look&) const;
  // highlighted: its labels get a frame.
  static void Paint(QPainter&, const Layout&, bool highlighted);
  Layout layout{Look{}};

 protected:
  explicit Shape(const Tool&);
  Shape(const Shape&) = delete;  // a copy is made through the stored form

  int sub_kind() const { return tool_->sub_kind; }
  void become(int sub_kind) { tool_ = find_tool(type, sub_kind); }
  const KindStyle& style() const { return style_of(tool_->style); }

  virtual void Draw(Drawing&) const = 0;
  // The main label. Nothing: no label; an empty text: the name alone, the value stands elsewhere.
  virtual std::optional<LabelText> GetLabel() const { return std::nullopt; }
  // Labels of their own beside the main one, with the lines that belong to them.
  virtual void AddLabels(Drawing&, std::vector<LabelText>&) const {}
  virtual bool Apply(const AppearanceRow&);  // false: not one of its own

  // After a point was placed by the user: brings the points back into their relation.
  virtual void Constrain(size_t /*moved*/, bool /*ctrl*/) {}
  virtual void UpdateDerived() {}                             // points that follow from the others
  virtual size_t OwnPoints() const { return points.size(); }  // without those
  // True: once a point lies outside the image, the shape may go anywhere; else it may not go further out.
  virtual bool MovesFreely() const { return false; }
  virtual std::vector<size_t> PartPoints(int /*part*/) const { return {}; }
  virtual bool HasBox() const { return false; }  // two corners with eight handles

  virtual Corners RecordBounds() const { return {}; }
  // The end of the record, behind the common part and the sub-kind. False: damaged.
  virtual void WriteTail(platform::ByteWriter&) const = 0;
  virtual bool ReadTail(platform::ByteReader&, const Corners& bounds, int version) = 0;
  friend std::unique_ptr<Shape> read_shape_record(platform::ByteReader&, int version);

  void Changed(LayerNotifyCode = LN_SHAPE_GEOMETRY);  // Invalidate and Notify
  PointD value(PointD image) const;                   // in the current unit
  QString length_text(double value) const;            // with its unit, when labels have one
  QString area_text(double value) const;
  QString with_unit(QString text) const;
  void AddPenRows(PropertyRows&, ColorRef automatic) const;
  void AddBrushRows(PropertyRows&, ColorRef automatic) const;
  void AddNameRows(PropertyRows&) const;   // the name and the kind of label
  void AddPointRows(PropertyRows&) const;  // all points, to be edited, as "Point 1" ...
  static void AddTextRow(PropertyRows&, const QString& name, const QString& text);        // "NA" for an empty text
  void AddPointRow(PropertyRows&, const QString& name, PointD, bool whole = true) const;  // in whole pixels, or not
  void AddExtentRows(PropertyRows&) const;  // width and height between two corners

 private:
  friend class CLayer;
  const Tool* tool_;
  QPointF into_image(const QRectF& rect, QPointF anchor, const Drawing&) const;
  bool CanMove(PointD& delta, std::span<const size_t> moving) const;
  void shift(PointD delta, std::span<const size_t> moving);
  mutable int number_ = 0;  // among those of its name class; counted by the layer
};

// New shapes with the defaults of their group. Types and sub-kinds are those of stored records.
std::unique_ptr<Shape> make_shape(int type, int sub_kind = 0);               // null for a type that names no class
std::unique_ptr<Shape> make_scalebar(PointD at, double metres, int pixels);  // one of them is 0
// Advances by the record. Null: damaged, or of an unknown type.
std::unique_ptr<Shape> read_shape_record(platform::ByteReader&, int version);
// Records hold whole pixels. The exact places stand behind all of them, and only if a point has parts of pixels. What
// doesn't fit the records is ignored.
void write_exact_points(platform::ByteWriter&, std::span<const Shape* const>);
void read_exact_points(platform::ByteReader&, std::span<Shape* const>);
Shape* find_shape(uint64_t serial);  // null: it is gone

// The cells of the measurement list; empty where the shape has no such value.
QString cell_text(const Shape&, ColumnType);
Measures::Pair cell_numbers(const Shape&, ColumnType);  // in the units of the text; empty for names and places
QString number_text(double value);                      // with the user's number of decimals
QString point_text(PointD);
QString pair_text(const Measures::Pair&, double factor = 1);
double angle_factor(AngleUnit);
QString angle_symbol(AngleUnit);
QString abbreviated(const QString& text);  // for a row with a button that shows all of it
// One row with the angle, or three in all units.
void add_angle_rows(PropertyRows&, const Measures::Pair& radians, const QString& number = {});
void add_slope_row(PropertyRows&, PointD direction);

// Rows about two shapes: distances, angle, ratio, crossing point. False: their kinds have no relation.
bool shape_relation_rows(PropertyRows&, const Shape& first, const Shape& second);

}  // namespace measure
