#include "app/capture/aids/aiming_marks.h"

#include <QPainter>
#include <QWidget>
#include <algorithm>
#include <utility>

#include "app/base/setting_keys.h"
#include "ui/theme.h"

namespace {

constexpr Setting<int> kCentreX{"Settings", "ptxDrawCrossCircle", -1, -1},
    kCentreY{"Settings", "ptyDrawCrossCircle", -1, -1};
constexpr int kGap = 3;  // number of free pixels around the centre, so that the star there is visible

void DrawCrosshair(QPainter& painter, QPoint centre, const QRect& picture) {
  const int top = picture.y(), bottom = picture.y() + picture.height();
  for (const int slope : {1, -1}) {
    for (const int x : {centre.x() - kGap, centre.x() + kGap})
      painter.drawLine(x + slope * (top - centre.y()), top, x + slope * (bottom - centre.y()), bottom);
  }
}

// Draws a cross and two circles around the centre. `gap` is the number of free pixels between the centre and each line
// of the cross.
void DrawCircleOverlay(QPainter& painter, QPoint centre, QSize picture, int gap) {
  for (const int side : {1, -1}) {
    painter.drawLine(centre + side * QPoint(gap, 0), centre + side * QPoint(picture.width() / 4, 0));
    painter.drawLine(centre + side * QPoint(0, gap), centre + side * QPoint(0, picture.height() / 4));
  }
  const int smaller = std::min(picture.width(), picture.height());
  for (const int radius : {smaller / 16, smaller / 12}) painter.drawEllipse(centre, radius, radius);
}

}  // namespace

AimingMarks::~AimingMarks() {
  if (overlay_centre == Point32{-1, -1}) return;
  kCentreX.write(overlay_centre.x);
  kCentreY.write(overlay_centre.y);
}

bool AimingMarks::on_picture() const {
  return QRect(QPoint(), host_.picture_size()).contains(overlay_centre.x, overlay_centre.y);
}

void AimingMarks::toggle(Mark mark) {
  const bool off = places(mark);
  if (!off && !on_picture()) OnCenterOverlay();
  overlay_kind = off ? Mark::None : mark;
  host_.set_mode(off ? nullptr : this);
  host_.repaint();
}

void AimingMarks::OnCenterOverlay() {
  place_at({host_.widget()->width() / 2, host_.widget()->height() / 2});
}

void AimingMarks::place_at(QPoint view) {
  overlay_centre = host_.map().point_to_image({view.x(), view.y()});
  host_.repaint();
}

void AimingMarks::take_click_back() {
  if (host_.mode() != this || !before_click_) return;
  overlay_centre = *std::exchange(before_click_, std::nullopt);
  host_.repaint();
}

bool AimingMarks::mouse(const ViewMouse& mouse) {
  if (host_.mode() != this) return false;
  if (mouse.kind == ViewMouse::Press) before_click_ = overlay_centre;
  if (mouse.button == Qt::LeftButton) dragging_ = mouse.kind != ViewMouse::Release;
  if (!dragging_ && mouse.button != Qt::LeftButton) return false;
  host_.widget()->setCursor(dragging_ ? Qt::CrossCursor : Qt::ArrowCursor);
  if (dragging_) place_at(mouse.view.toPoint());
  return true;
}

// Moves the mark with the picture, so that it stays at its place in the sky. When the first picture comes, puts the
// mark where the last window had it.
void AimingMarks::image_changed(const ImageChange& change) {
  const bool placed = overlay_centre != Point32{-1, -1};
  if (placed) change.moved.map(overlay_centre.x, overlay_centre.y, &overlay_centre.x, &overlay_centre.y);
  if (placed || !change.size || host_.picture_size().isEmpty()) return;
  overlay_centre = {kCentreX.read(), kCentreY.read()};
  if (!on_picture()) overlay_centre = {-1, -1};
}

void AimingMarks::paint(QPainter& painter, const ViewMap& map) {
  if (overlay_kind == Mark::None || map.use != ViewMap::Use::Screen || overlay_centre.x < 0 || overlay_centre.y < 0)
    return;
  const Point32 centre = map.point_to_view(overlay_centre);
  const QRect picture = map.to_view(QRectF(QPointF(), QSizeF(host_.picture_size()))).toRect();
  painter.setPen(QPen(ui::to_qcolor(static_cast<ColorRef>(kReticuleColour.read())), 0));
  painter.setBrush(Qt::NoBrush);
  if (overlay_kind == Mark::Crosshairs) return DrawCrosshair(painter, {centre.x, centre.y}, picture);
  DrawCircleOverlay(painter, {centre.x, centre.y}, picture.size(), overlay_kind == Mark::CircleWithHole ? kGap : 0);
}
