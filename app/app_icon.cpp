#include "app/app_icon.h"

#include <QPainter>
#include <QPixmap>
#include <QSvgRenderer>

namespace {
// A lens with its reflex over a fine scale.
constexpr char kDrawing[] = R"(<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 64 64'>
<defs><linearGradient id='a' x1='0' y1='0' x2='1' y2='1'><stop offset='0' stop-color='#2f7fb8'/><stop offset='1' stop-color='#143a5a'/></linearGradient>
<radialGradient id='b' cx='.38' cy='.34' r='.75'><stop offset='0' stop-color='#c9f1ff'/><stop offset='.45' stop-color='#4fb3dc'/><stop offset='1' stop-color='#0f3350'/></radialGradient></defs>
<rect x='3' y='3' width='58' height='58' rx='13' fill='url(#a)'/>
<circle cx='32' cy='29' r='19' fill='#e9eef2'/><circle cx='32' cy='29' r='15.500' fill='url(#b)'/>
<ellipse cx='26.500' cy='22.500' rx='5' ry='3.200' fill='#fff' opacity='.75' transform='rotate(-32 26.500 22.500)'/>
<g stroke='#e9eef2' stroke-width='2' stroke-linecap='round'><path d='M14 55v-3M20 55v-2M26 55v-2M32 55v-3M38 55v-2M44 55v-2M50 55v-3'/></g></svg>)";
}  // namespace

QIcon app_icon() {
  QIcon icon;
  QSvgRenderer renderer{QByteArray(kDrawing)};
  for (const int side : {16, 24, 32, 48, 64, 128, 256}) {
    QPixmap picture(side, side);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    renderer.render(&painter);
    icon.addPixmap(picture);
  }
  return icon;
}
