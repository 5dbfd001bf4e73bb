#include "app/capture/camera_rects.h"

#include <QPainter>
#include <QWidget>

#include "app/capture/live_host.h"
#include "lintavo/lintavo.h"

namespace {

struct Style {
  ColorRef colour;
  const char* label;
  HRESULT (IZentrix::*get)(PictureRect*);
  HRESULT (IZentrix::*put)(const PictureRect*);
};
constexpr Style kStyles[CameraRects::kCount] = {
    {0x00FF00, "ids_exposure", &IZentrix::get_AEAuxRect, &IZentrix::put_AEAuxRect},
    {0x0000FF, "ids_whitebalance", &IZentrix::get_AWBAuxRect, &IZentrix::put_AWBAuxRect},
    {0xFF0000, "ids_roi", nullptr, nullptr},
    {0x8000FF, "ids_blackbalance", &IZentrix::get_ABBAuxRect, &IZentrix::put_ABBAuxRect},
};
constexpr int kPaintOrder[] = {CameraRects::kWhiteBalance, CameraRects::kBlackBalance, CameraRects::kExposure,
                               CameraRects::kRoi};

// Where video devices of the two families keep their white-balance rectangle.
constexpr int kFbsLeft = 113, kFbsRight = 114, kFbsTop = 115, kFbsBottom = 116;
constexpr int kNxpLeft = 6, kNxpWidth = 7, kNxpTop = 8, kNxpHeight = 10;
constexpr int kSmallestWidth = 48, kSmallestHeight = 32;

Flips flips_of(const CameraContext& c) {
  int h = 0, v = 0;
  if (c.camera.zentrix) {
    c.camera.zentrix->get_HFlip(&h);
    c.camera.zentrix->get_VFlip(&v);
  } else if (c.feature == kFamilyFbs) {
    dovrin_get_fbs(c.handle, 3, h);
    dovrin_get_fbs(c.handle, 4, v);
  } else if (c.feature == kFamilyNxp) {
    dovrin_get_nxp(c.handle, 2, h);
    dovrin_get_nxp(c.handle, 3, v);
  }
  return {h != 0, v != 0};
}

std::optional<QRect> video_device_rect(const CameraContext& c) {
  int left = 0, top = 0, width = 0, height = 0;
  if (c.feature == kFamilyFbs) {
    int right = 0, bottom = 0;
    if (failed(dovrin_get_fbs(c.handle, kFbsLeft, left)) || failed(dovrin_get_fbs(c.handle, kFbsRight, right)) ||
        failed(dovrin_get_fbs(c.handle, kFbsTop, top)) || failed(dovrin_get_fbs(c.handle, kFbsBottom, bottom)))
      return {};
    width = right - left;
    height = bottom - top;
  } else if (failed(dovrin_get_nxp(c.handle, kNxpLeft, left)) || failed(dovrin_get_nxp(c.handle, kNxpWidth, width)) ||
             failed(dovrin_get_nxp(c.handle, kNxpTop, top)) || failed(dovrin_get_nxp(c.handle, kNxpHeight, height))) {
    return {};
  }
  const QSize video = g_live_geometry.video;
  if (width < kSmallestWidth || height < kSmallestHeight || left < 0 || top < 0 || left >= video.width() - width ||
      top >= video.height() - height)
    return {};
  return QRect(left, top, width, height);
}

}  // namespace

void CameraRects::RefreshCameraRects() {
  const CameraContext& c = camera_context();
  const LiveGeometry& g = g_live_geometry;
  tracker_.end();
  const Flips flips = flips_of(c);
  if (HZentrix camera = c.camera.zentrix) {
    int x = 0, y = 0, width = 0, height = 0;
    camera->get_Roi(&x, &y, &width, &height);
    const QRect roi(x, y, width, height);
    const QPoint offset = g.roi.isNull() ? QPoint() : g.roi.topLeft();
    for (const int index : {kWhiteBalance, kBlackBalance, kExposure}) {
      const auto read = [&] {
        PictureRect r;
        (camera->*kStyles[index].get)(&r);
        return QRect(r.left, r.top, r.width(), r.height());
      };
      QRect rect = read();
      if (!roi.isEmpty() && !roi.contains(rect)) {  // left outside by a new region
        rects_[static_cast<size_t>(index)] = g.MapSensorRect(middle_of_roi(roi).translated(-offset), flips, false);
        apply(index);
        rect = read();
      }
      rects_[static_cast<size_t>(index)] = g.MapSensorRect(rect.translated(-offset), flips, false);
    }
    rects_[kRoi] = QRectF(QPointF(), QSizeF(g.turned(g.frame())));
  } else if (c.feature) {
    const QSizeF video = g.video;
    const QRectF middle(QPointF(0.4 * video.width(), 0.4 * video.height()), 0.2 * video);
    const auto rect = video_device_rect(c);
    rects_[kWhiteBalance] = rect ? g.MapSensorRect(*rect, flips, false) : middle;
  }
  host_.repaint();
}

void CameraRects::apply(int index) {
  const CameraContext& c = camera_context();
  const LiveGeometry& g = g_live_geometry;
  const QRectF mapped = g.MapSensorRect(rects_[static_cast<size_t>(index)], flips_of(c), true);
  const QPoint offset = g.roi.isNull() ? QPoint() : g.roi.topLeft();
  const PictureRect r{static_cast<int>(mapped.left()) + offset.x(), static_cast<int>(mapped.top()) + offset.y(),
                      static_cast<int>(mapped.right()) + offset.x(), static_cast<int>(mapped.bottom()) + offset.y()};
  if (HZentrix camera = c.camera.zentrix) {
    if (kStyles[index].put) (camera->*kStyles[index].put)(&r);
  } else if (c.feature == kFamilyFbs) {
    dovrin_put_fbs(c.handle, kFbsLeft, r.left);
    dovrin_put_fbs(c.handle, kFbsRight, r.right);
    dovrin_put_fbs(c.handle, kFbsTop, r.top);
    dovrin_put_fbs(c.handle, kFbsBottom, r.bottom);
  } else if (c.feature == kFamilyNxp) {
    dovrin_put_nxp(c.handle, kNxpLeft, r.left);
    dovrin_put_nxp(c.handle, kNxpWidth, r.width());
    dovrin_put_nxp(c.handle, kNxpTop, r.top);
    dovrin_put_nxp(c.handle, kNxpHeight, r.height());
  }
}

void CameraRects::show(int index, bool on) {
  if (index < 0 || index >= kCount || shown_[static_cast<size_t>(index)] == on) return;
  shown_[static_cast<size_t>(index)] = on;
  host_.repaint();
}

std::optional<QRect> CameraRects::GetRoiForSensor() const {
  return g_live_geometry.GetRoiForSensor(rects_[kRoi], flips_of(camera_context()));
}

QPoint CameraRects::roi_place() const {
  return g_live_geometry.roi_place(flips_of(camera_context()));
}

QRectF CameraRects::to_picture(const QRectF& r) const {
  const int by = std::max(1, g_live_geometry.binning);
  return {r.topLeft() / by, r.size() / by};
}

std::optional<QRectF> CameraRects::GetCameraRect(int index) const {
  const CameraContext& c = camera_context();
  const bool has =
      c.camera.zentrix ? index != kRoi || g_live_geometry.roi_supported : c.feature != 0 && index == kWhiteBalance;
  if (!has || !shown_[static_cast<size_t>(index)] || host_.picture_size().isEmpty()) return {};
  return to_picture(rects_[static_cast<size_t>(index)]);
}

void CameraRects::paint(QPainter& painter, const ViewMap& map) {
  if (map.use != ViewMap::Use::Screen) return;
  const QRect picture = map.to_view(QRectF(QPointF(), QSizeF(host_.picture_size()))).toRect();
  for (const int index : kPaintOrder) {
    const auto rect = GetCameraRect(index);
    if (!rect) continue;
    const Style& style = kStyles[index];
    const QColor colour(red_of(style.colour), green_of(style.colour), blue_of(style.colour));
    const QRect frame = map.to_view(*rect).toRect() & picture;
    painter.setBrush(Qt::NoBrush);
    painter.setPen(colour);
    painter.drawRect(frame.adjusted(0, 0, -1, -1));

    QString label = lintavo_string(style.label);
    if (index == kRoi) {
      const int by = std::max(1, g_live_geometry.binning);
      const QSize size = g_live_geometry.turned(GetRoiForSensor().value_or(QRect()).size());
      const auto side = [&](int pixels) { return by > 1 ? pixels / by & ~1 : pixels; };
      label = format_text("%s (%u%s%u)", label, side(size.width()), lintavo_string("ids_mul"), side(size.height()));
    }
    // On the top edge; below it where there is no room above.
    const int above = frame.top() - painter.fontMetrics().descent() - 1;
    const bool room = above - painter.fontMetrics().ascent() >= 0;
    painter.drawText(frame.left() + (room ? 0 : 5), room ? above : frame.top() + painter.fontMetrics().ascent() + 4,
                     label);

    painter.save();
    painter.setCompositionMode(QPainter::CompositionMode_Difference);  // seen on every picture
    for (int i = 0; i < RectTracker::kInside; ++i) painter.fillRect(RectTracker::handle(frame, i), Qt::white);
    painter.restore();
  }
}

// Handles lie over insides, and what was painted last over the rest.
std::optional<CameraRects::Hit> CameraRects::hit(QPointF view) const {
  const ViewMap map = host_.map();
  const QRectF whole(QPointF(), QSizeF(host_.picture_size()));
  std::optional<Hit> inside;
  for (size_t i = std::size(kPaintOrder); i-- > 0;) {
    const auto rect = GetCameraRect(kPaintOrder[i]);
    if (!rect) continue;
    const int place = RectTracker::hit(map.to_view(*rect), view);
    if (place == RectTracker::kNone) continue;
    if (place != RectTracker::kInside) return Hit{kPaintOrder[i], place};
    if (!inside && !rect->contains(whole)) inside = {kPaintOrder[i], place};  // one that fills all can't be moved
  }
  return inside;
}

bool CameraRects::mouse(const ViewMouse& mouse) {
  auto& rect = rects_[static_cast<size_t>(dragged_)];
  const int by = std::max(1, g_live_geometry.binning);
  switch (mouse.kind) {
    case ViewMouse::Press: {
      const auto found = mouse.button == Qt::LeftButton ? hit(mouse.view) : std::nullopt;
      if (!found) return false;
      dragged_ = found->index;
      before_ = rects_[static_cast<size_t>(dragged_)];
      tracker_.begin(found->place, before_, QRectF(QPointF(), QSizeF(g_live_geometry.turned(g_live_geometry.frame()))),
                     mouse.image * by);
      return true;
    }
    case ViewMouse::Move:
      if (tracker_.active()) {
        rect = tracker_.drag(mouse.image * by);
        host_.repaint();
        return true;
      }
      if (const auto found = mouse.buttons == Qt::NoButton ? hit(mouse.view) : std::nullopt) {
        host_.widget()->setCursor(RectTracker::cursor(found->place));
        return true;
      }
      return false;
    case ViewMouse::Release:
      if (!tracker_.active()) return false;
      tracker_.end();
      if (dragged_ != kRoi) apply(dragged_);  // the region waits for its button
      return true;
    default:
      return false;
  }
}

void CameraRects::cancel() {
  if (!tracker_.active()) return;
  tracker_.end();
  rects_[static_cast<size_t>(dragged_)] = before_;
  host_.repaint();
}

bool CameraRects::finish() {
  cancel();
  return true;
}
