// The library's functions for the overlays of a source's picture.
#include <algorithm>

#include "dovrin/session.h"
#include "ui/render.h"

using dovrin::on;
using dovrin::Session;

void dovrin_set_markergeo(DovrinHandle h, const MarkerGeo& marker) {
  on(h, [&](Session& s) {
    s.overlay.geo = dovrin::limited(marker);
    s.overlay_changed();
  });
}
void dovrin_set_markertxt(DovrinHandle h, const MarkerTxt& marker) {
  on(h, [&](Session& s) {
    s.overlay.txt = dovrin::limited(marker);
    s.overlay_changed();
  });
}
void dovrin_set_scale(DovrinHandle h, const DovrinScale& scale) {
  on(h, [&](Session& s) {
    if (s.overlay.scale == scale) return;
    s.overlay.scale = scale;
    s.overlay_changed();
  });
}
void dovrin_set_tick(DovrinHandle h, double pixels) {
  on(h, [=](Session& s) {
    if (s.overlay.tick == pixels) return;
    s.overlay.tick = pixels;
    s.overlay_changed();
  });
}

void dovrin_set_water(DovrinHandle h, int percent, const PackedDib& image) {
  on(h, [&](Session& s) {
    s.overlay.water = ui::to_qimage(image);
    s.overlay.water_percent = std::clamp(percent, 0, 100);
    s.overlay_changed();
  });
}
bool dovrin_water_can(DovrinHandle h) {
  return on(h, [](Session& s) { return !s.overlay.water.isNull(); });
}
Point32 dovrin_water_move(DovrinHandle h, int dx, int dy) {
  return on(h, [=](Session& s) {
    Point32& at = s.overlay.water_offset;
    if (dx || dy) {
      constexpr int kFar = 1 << 20;
      at = {std::clamp(at.x + std::clamp(dx, -2 * kFar, 2 * kFar), -kFar, kFar),
            std::clamp(at.y + std::clamp(dy, -2 * kFar, 2 * kFar), -kFar, kFar)};
      s.overlay_changed();
    }
    return at;
  });
}
int dovrin_water_rotate(DovrinHandle h, int thousandths) {
  return on(h, [=](Session& s) {
    constexpr int kTurn = 360000;
    if (thousandths) {
      s.overlay.water_rotation = (s.overlay.water_rotation + thousandths % kTurn) % kTurn;
      s.overlay_changed();
    }
    return s.overlay.water_rotation;
  });
}
