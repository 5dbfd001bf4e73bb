#include "app/app_icon.h"

#include <QPainter>
#include <QPixmap>
#include <QSvgRenderer>

QIcon app_icon() {
  QIcon icon;
  QSvgRenderer renderer{QStringLiteral(":/ortelan.svg")};
  for (const int side : {16, 24, 32, 48, 64, 128, 256}) {
    QPixmap picture(side, side);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    renderer.render(&painter);
    icon.addPixmap(picture);
  }
  return icon;
}
