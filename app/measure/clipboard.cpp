// Shapes on the clipboard, for other windows and other running programs of the suite.
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <algorithm>

#include "app/measure/layers.h"

namespace measure {
namespace {

const char* const kFormat = "application/x-ortelan-shapes";
constexpr char kTag[] = "{B939DD61-0BE0-45aa-8801-4B731FD1F92C}";  // with its zero, in front of the shapes
constexpr int kVersion = 6;

// Brings in what would lie beyond the picture.
QTransform into_sight(std::span<const PointD> points, const Rect32& picture) {
  if (points.empty()) return {};
  const auto [first, last] = box_around(points);
  const double right = picture.right - 1, bottom = picture.bottom - 1;
  if (first.x <= right && first.y <= bottom && last.x >= 0 && last.y >= 0) return {};
  return QTransform::fromTranslate(std::max(-first.x, std::min(0.0, right - last.x)),
                                   std::max(-first.y, std::min(0.0, bottom - last.y)));
}

// Together, as far as there is room: a text stays at its arrow.
void bring_in(std::vector<Shape*> shapes, const Rect32& picture) {
  std::erase_if(shapes, [&](const Shape* s) { return into_sight(s->points, picture).isIdentity(); });
  std::vector<PointD> all;
  for (const Shape* shape : shapes) all.insert(all.end(), shape->points.begin(), shape->points.end());
  const QTransform together = into_sight(all, picture);
  for (Shape* shape : shapes) {
    shape->Follow(together);
    shape->Follow(into_sight(shape->points, picture));
  }
}

}  // namespace

void CLayerSet::CopySelection() const {
  if (selection_.empty()) return;
  platform::ByteWriter out;
  out.text8({kTag, sizeof kTag});
  out.i32(static_cast<int>(selection_.size()));
  for (const Shape* shape : selection_) shape->Write(out);
  write_exact_points(out, selection_);
  auto* const data = new QMimeData;
  data->setData(kFormat,
                QByteArray(reinterpret_cast<const char*>(out.data().data()), static_cast<qsizetype>(out.size())));
  QGuiApplication::clipboard()->setMimeData(data);
}

bool CLayerSet::CanPaste() {
  const QMimeData* const data = QGuiApplication::clipboard()->mimeData();
  return data && data->hasFormat(kFormat);
}

void CLayerSet::Paste() {
  if (!CanPaste()) return;
  const QByteArray bytes = QGuiApplication::clipboard()->mimeData()->data(kFormat);
  platform::ByteReader in({reinterpret_cast<const uint8_t*>(bytes.constData()), static_cast<size_t>(bytes.size())});
  if (!std::ranges::equal(in.bytes(sizeof kTag), platform::as_bytes({kTag, sizeof kTag}))) return;
  std::vector<std::unique_ptr<Shape>> shapes;
  for (uint32_t left = in.u32(); left > 0 && in.left() > 0; --left) {
    if (auto shape = read_shape_record(in, kVersion)) shapes.push_back(std::move(shape));
    if (!in.ok()) return;  // cut off: nothing of it
  }
  if (shapes.empty()) return;
  std::vector<Shape*> added;
  for (const auto& shape : shapes) added.push_back(shape.get());
  read_exact_points(in, added);
  EnsureLayer();
  for (auto& shape : shapes) attach(*current(), std::move(shape));
  bring_in(added, imageBounds_);
  Settle();
  SetModified();
  Invalidate();
  layer_notify(this, LN_SHAPES_ADDED);
  change_selection(std::move(added));
}

}  // namespace measure
