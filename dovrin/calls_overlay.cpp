// The library's functions that tell a source what to draw over its picture.
#include <algorithm>

#include "dovrin/session.h"
#include "ui/render.h"

using dovrin::Session;
using dovrin::session;

void dovrin_set_markergeo(DovrinHandle h, const MarkerGeo& marker) {
  Session* const s = session(h);
  if (!s) return;
  s->overlay.geo = dovrin::limited(marker);
  s->overlay_changed();
}
void dovrin_set_markertxt(DovrinHandle h, const MarkerTxt& marker) {
  Session* const s = session(h);
  if (!s) return;
  s->overlay.txt = dovrin::limited(marker);
  s->overlay_changed();
}
Point32 dovrin_markergeo_move(DovrinHandle h, int dx, int dy) {
  Session* const s = session(h);
  if (!s) return {};
  MarkerGeo& geo = s->overlay.geo;
  if (dx || dy) {
    geo.x += std::clamp(dx, -100, 100);
    geo.y += std::clamp(dy, -100, 100);
    geo = dovrin::limited(geo);
    marker_set_markergeo(geo);  // the sheet shows it where it is
    s->overlay_changed();
  }
  return {geo.x, geo.y};
}
void dovrin_set_water(DovrinHandle h, int percent, const PackedDib& image) {
  Session* const s = session(h);
  if (!s || (image && image.bits() != 24)) return;
  s->overlay.water = ui::to_qimage(image);
  s->overlay.water_percent = std::clamp(percent, 0, 100);
  s->overlay_changed();
}
bool dovrin_water_can(DovrinHandle h) {
  Session* const s = session(h);
  return s && !s->overlay.water.isNull();
}
Point32 dovrin_water_move(DovrinHandle h, int dx, int dy) {
  Session* const s = session(h);
  if (!s) return {};
  Point32& at = s->overlay.water_offset;
  if (dx || dy) {
    constexpr int kFar = 1 << 20;
    at = {std::clamp(at.x + std::clamp(dx, -2 * kFar, 2 * kFar), -kFar, kFar),
          std::clamp(at.y + std::clamp(dy, -2 * kFar, 2 * kFar), -kFar, kFar)};
    s->overlay_changed();
  }
  return at;
}
int dovrin_water_rotate(DovrinHandle h, int thousandths) {
  Session* const s = session(h);
  if (!s) return 0;
  constexpr int kTurn = 360000;
  if (thousandths) {
    s->overlay.water_rotation = (s->overlay.water_rotation + thousandths % kTurn) % kTurn;
    s->overlay_changed();
  }
  return s->overlay.water_rotation;
}
void dovrin_set_scale(DovrinHandle h, const DovrinScale& scale) {
  Session* const s = session(h);
  if (!s || s->overlay.scale == scale) return;
  s->overlay.scale = scale;
  s->overlay_changed();
}
void dovrin_set_tick(DovrinHandle h, double pixels) {
  Session* const s = session(h);
  if (!s || s->overlay.tick == pixels) return;
  s->overlay.tick = pixels;
  s->overlay_changed();
}
