#include "app/measure/shape.h"

#include <QPainter>
#include <algorithm>
#include <numeric>

#include "app/measure/layers.h"
#include "app/measure/settings.h"
#include "app/measure/shapes.h"
#include "app/measure/tool_filter.h"
#include "platform/math.h"

namespace measure {
namespace {

uint64_t next_serial() {
  static uint64_t last = 0;
  return ++last;
}

std::vector<size_t> first_indexes(size_t count) {
  std::vector<size_t> all(count);
  std::iota(all.begin(), all.end(), size_t{0});
  return all;
}

Point32 moved_into(Point32 p, const Rect32& r) {
  return {std::clamp(p.x, std::min(r.left, r.right), std::max(r.left, r.right)),
          std::clamp(p.y, std::min(r.top, r.bottom), std::max(r.top, r.bottom))};
}

}  // namespace

bool clamp_move(Point32& delta, const Rect32& moving, const Rect32& limit) {
  const auto clamp = [](int d, int m1, int m2, int l1, int l2) {
    const int from = std::min(m1, m2), to = std::max(m1, m2);
    const int low = std::min({from, l1, l2}) - from, high = std::max({to, l1, l2}) - to;
    return std::clamp(d, low, high);
  };
  delta = {clamp(delta.x, moving.left, moving.right, limit.left, limit.right),
           clamp(delta.y, moving.top, moving.bottom, limit.top, limit.bottom)};
  return delta != Point32{};
}

Shape::Shape(ShapeKind type, Style style)
    : type(type),
      serial(next_serial()),
      logpen(style_of(style).logpen()),
      bBrush(style_of(style)[Field::bBrush] != 0),
      logbrush(style_of(style).colour(Field::logbrush_color)),
      label(static_cast<LabelKind>(style_of(style)[Field::label])) {}

Shape::~Shape() {
  tool_forget_shape(serial);
}

void Shape::Changed(LayerNotifyCode code) {
  if (!layer) return;
  layer->set.Invalidate(*this);
  layer->set.SetModified();
  layer_notify(&layer->set, code);
}

ShapeGeometry Shape::GetGeometry() const {
  return {IsComplete() ? GetKind() : kKindNone, points, GetName()};
}

// ---- Handles and moves

std::vector<PointD> Shape::GetHandles() const {
  std::vector<PointD> handles;
  if (HasBox()) {
    const double l = points[0].x, t = points[0].y, r = points[1].x, b = points[1].y, x = (l + r) / 2, y = (t + b) / 2;
    return {{l, t}, {x, t}, {r, t}, {r, y}, {r, b}, {x, b}, {l, b}, {l, y}};
  }
  for (const Point32& p : points) handles.push_back({static_cast<double>(p.x), static_cast<double>(p.y)});
  return handles;
}

Qt::CursorShape Shape::GetHandleCursor(int handle) const {
  if (!HasBox()) return Qt::SizeAllCursor;
  if (handle % 2 == 0) return handle % 4 == 2 ? Qt::SizeVerCursor : Qt::SizeHorCursor;
  // The corners change sides when the box was drawn, or dragged, the other way round.
  const bool falling = (handle % 4 == 1) == ((points[1].x < points[0].x) == (points[1].y < points[0].y));
  return falling ? Qt::SizeFDiagCursor : Qt::SizeBDiagCursor;
}

int Shape::HitTestHandle(PointD image, double scale) const {
  const double reach = (kHandleSize + 0.5) / scale;
  const std::vector<PointD> handles = GetHandles();
  for (size_t i = 0; i < handles.size(); ++i) {
    if (std::abs(image.x - handles[i].x) <= reach && std::abs(image.y - handles[i].y) <= reach)
      return static_cast<int>(i) + 1;
  }
  return 0;
}

void Shape::MoveHandleTo(int handle, Point32 p, bool ctrl) {
  if (layer) p = moved_into(p, layer->set.imageBounds());
  const std::vector<Point32> before = points;
  if (HasBox()) {
    Point32 &a = points[0], &b = points[1];
    if (handle == 1 || handle == 7 || handle == 8) a.x = p.x;
    if (handle >= 1 && handle <= 3) a.y = p.y;
    if (handle >= 3 && handle <= 5) b.x = p.x;
    if (handle >= 5 && handle <= 7) b.y = p.y;
  } else if (handle >= 1 && static_cast<size_t>(handle) <= points.size()) {
    points[static_cast<size_t>(handle) - 1] = p;
    Constrain(static_cast<size_t>(handle) - 1, ctrl);
    UpdateDerived();
  }
  if (points != before) Changed();
}

bool Shape::CanMove(Point32& delta, std::span<const size_t> moving) const {
  if (moving.empty() || !layer) return false;
  const Rect32& image = layer->set.imageBounds();
  const auto outside = [&](Point32 p) { return p != moved_into(p, image); };
  const auto own_end = points.begin() + static_cast<ptrdiff_t>(OwnPoints());
  if (MovesFreely() && std::any_of(points.begin(), own_end, outside)) return delta != Point32{};
  const Point32 first = points[moving.front()];
  Rect32 box{first.x, first.y, first.x, first.y};
  for (const size_t i : moving) {
    box = {std::min(box.left, points[i].x), std::min(box.top, points[i].y), std::max(box.right, points[i].x),
           std::max(box.bottom, points[i].y)};
  }
  return clamp_move(delta, box, image);
}

void Shape::shift(Point32 delta, std::span<const size_t> moving) {
  if (!CanMove(delta, moving)) return;
  for (const size_t i : moving) points[i] = {points[i].x + delta.x, points[i].y + delta.y};
  UpdateDerived();
  Changed();
}

bool Shape::MoveBy(Point32 delta) {
  const std::vector<Point32> before = points;
  shift(delta, first_indexes(OwnPoints()));
  return points != before;
}

void Shape::MoveExtraHandle(Point32 delta, int part) {
  shift(delta, PartPoints(part));
}

void Shape::MoveLabelBy(Point32 delta, int index) {
  if (!layer || index < 0 || index >= static_cast<int>(labelOffset.size())) return;
  const auto placed =
      std::find_if(layout.labels.begin(), layout.labels.end(), [&](const PlacedLabel& l) { return l.index == index; });
  if (placed != layout.labels.end()) {
    const Zoom zoom = layout.drawing.zoom();
    const Rect32& image = layer->set.imageBounds();
    const QRect r = placed->rect.toRect();
    const Rect32 limit{mul_div(image.left, zoom.num, zoom.den), mul_div(image.top, zoom.num, zoom.den),
                       mul_div(image.right, zoom.num, zoom.den), mul_div(image.bottom, zoom.num, zoom.den)};
    if (!clamp_move(delta, {r.x(), r.y(), r.x() + r.width(), r.y() + r.height()}, limit)) return;
  }
  Point32& offset = labelOffset[static_cast<size_t>(index)];
  offset = {offset.x + delta.x, offset.y + delta.y};
  if (placed != layout.labels.end()) {  // it goes on from where it is seen
    const double scale = layout.drawing.scale();
    offset = {offset.x + round_int(placed->shift.x() / scale), offset.y + round_int(placed->shift.y() / scale)};
  }
  layer->set.Invalidate(*this);
  layer->set.SetModified();
}

void Shape::Offset(Point32 by) {
  for (Point32& p : points) p = {p.x - by.x, p.y - by.y};
}

bool Shape::IsInsideRect(QRectF image) const {
  return std::all_of(points.begin(), points.begin() + static_cast<ptrdiff_t>(OwnPoints()), [&](Point32 p) {
    return p.x >= image.left() && p.x <= image.right() && p.y >= image.top() && p.y <= image.bottom();
  });
}

// ---- Clicks

namespace {
PointD to_view(PointD image, const Shape::Layout& layout) {
  return {image.x * layout.drawing.scale(), image.y * layout.drawing.scale()};
}
}  // namespace

bool Shape::HitTest(PointD image) const {
  return layout.drawing.hit(to_view(image, layout)).has_value();
}

int Shape::HitTestExtraHandle(PointD image) const {
  return std::max(-1, layout.drawing.hit(to_view(image, layout)).value_or(-1));
}

int Shape::HitTestLabel(PointD image) const {
  const PointD p = to_view(image, layout);
  for (const PlacedLabel& l : layout.labels) {
    if (l.rect.contains(p.x, p.y)) return l.index;
  }
  return layout.label_lines.hit(p).value_or(-1);
}

// ---- Drawing it point by point

void Shape::StartAt(Point32 p) {
  points.assign(std::min<size_t>(PointsNeeded(), 2), p);
}

void Shape::TrackCreate(Point32 p) {
  if (points.empty() || points.back() == p) return;
  points.back() = p;
  Constrain(points.size() - 1, false);
  Changed();
}

bool Shape::AddCreatePoint(Point32 p) {
  TrackCreate(p);
  if (points.size() >= PointsNeeded()) return false;
  points.push_back(p);
  Changed();
  return true;
}

// ---- Properties

bool Shape::SetProperty(AppearanceRow row) {
  if (!Apply(row)) return false;
  Changed(LN_SHAPE_APPEARANCE);
  return true;
}

bool Shape::Apply(const AppearanceRow& row) {
  switch (row.id) {
    case kItemLabelKind:
      label = static_cast<LabelKind>(row.number());
      return true;
    case kItemLineWidth:
      logpen.width = row.number();
      return true;
    case kItemLineColour:
      logpen.color = row.colour();
      return true;
    case kItemLineStyle:
      logpen.style = LineStyle{row.number()};
      return true;
    case kItemFill:
      bBrush = row.number() != 0;
      return true;
    case kItemFillColour:
      logbrush = row.colour();
      return true;
    default:
      return false;
  }
}

bool Shape::SetCoordinate(int row, CoordinateRow value, Axis) {
  if (row < 0 || static_cast<size_t>(row) >= points.size() || value.points.size() != 1) return false;
  Point32& p = points[static_cast<size_t>(row)];
  if (p == value.points[0]) return false;
  p = value.points[0];
  UpdateDerived();
  Changed();
  return true;
}

void Shape::SetName(const QString& text) {
  if (text == name) return;
  name = text.left(63);
  if (!layer) return;
  layer->set.Invalidate(*this);
  layer->set.SetModified();
  layer_notify(&layer->set, LN_SHAPE_RENAMED);
}

// ---- Stored form

void Shape::Write(platform::ByteWriter& out) const {
  const size_t start = out.size();
  out.u32(0);  // the record's size, when it is known
  out.i32(type);
  const Rect32 bounds = RecordBounds();
  write_point(out, {bounds.left, bounds.top});
  write_point(out, {bounds.right, bounds.bottom});
  out.i32(bPen);
  write_pen(out, logpen);
  out.i32(bBrush);
  out.u32(0);  // a solid brush
  out.u32(logbrush);
  out.u32(0);
  out.u8(label);
  write_point(out, labelOffset[0]);
  out.text16(name.left(63).toStdU16String(), 64);
  WriteTail(out);
  out.put_u32(start, static_cast<uint32_t>(out.size() - start));
}

std::unique_ptr<Shape> make_shape(int type, int sub_kind) {
  switch (type) {
    case kKindPoint:
      return make_point();
    case kKindAngle:
      return make_angle(sub_kind == AngleFourPoints);
    case kKindRectangle:
      return make_rect(sub_kind);
    case kKindPolygon:
    case kKindFreehand:
    case kKindPolyline:
      return make_poly(ShapeKind{type});
    case kKindText:
      return make_text();
    case kKindParallel:
    case kKindPerpendicular:
      return make_line2(sub_kind);
    case kKindCircle:
    case kKindArc:
    case kKindAnnulus:
    case kKindTwoCircles:
      return make_circle(sub_kind);
    case kKindScalebar:
      return make_scalebar();
    default:
      return nullptr;
  }
}

std::unique_ptr<Shape> read_shape_record(platform::ByteReader& in, int version) {
  const uint32_t size = in.u32();
  if (size < 8) return nullptr;
  auto shape = make_shape(in.i32());
  if (!shape) {
    in.skip(size - 8);
    return nullptr;
  }
  const Point32 from = read_point(in), to = read_point(in);
  shape->bPen = in.i32() != 0;
  shape->logpen = read_pen(in);
  shape->bBrush = in.i32() != 0;
  in.skip(4);
  shape->logbrush = in.u32();
  in.skip(4);
  if (version >= 4) {
    shape->label = LabelKind{in.u8()};
    shape->labelOffset[0] = read_point(in);
    const std::u16string name = in.text16(64);
    shape->name = QString::fromStdU16String(name.substr(0, std::min<size_t>(name.find(u'\0'), 63)));
  } else if (shape->type != kKindPoint && shape->type != kKindAngle) {  // those keep their default
    shape->label = kLabelNone;
  }
  const bool ok = shape->ReadTail(in, {from.x, from.y, to.x, to.y}, size, version);
  return ok && in.ok() ? std::move(shape) : nullptr;
}

Shape* find_shape(uint64_t serial) {
  for (CLayerSet* set : layer_sets()) {
    for (const auto& layer : set->layers()) {
      for (const auto& shape : layer->shapes) {
        if (shape->serial == serial) return shape.get();
      }
    }
  }
  return nullptr;
}

}  // namespace measure
