#include "app/process/plots/ref_graph.h"

#include <QPainter>

namespace {
constexpr int kRamp = 14, kTick = 3;
}

CRefGraph::CRefGraph(QWidget* parent) : QWidget(parent) {
  setFixedHeight(kRamp + kTick + fontMetrics().height());
}

void CRefGraph::set_channel(Channel channel) {
  channel_ = channel;
  update();
}

void CRefGraph::paintEvent(QPaintEvent*) {
  constexpr QRgb kBrightest[] = {0xFFFFFF, 0xFF0000, 0x00FF00, 0x0000FF};
  QPainter painter(this);
  painter.fillRect(0, 0, width(), kRamp, ink_on(palette().color(QPalette::Window), 0.4f));
  const QRectF inside(1, 1, width() - 2, kRamp - 2);
  QLinearGradient ramp(inside.topLeft(), inside.topRight());
  ramp.setStops({{0, Qt::black}, {1, QColor(kBrightest[channel_])}});
  painter.fillRect(inside, ramp);
  for (const int level : {0, 64, 128, 192, 255}) {
    const double x = inside.left() + (level + 0.5) * inside.width() / 256;
    painter.fillRect(static_cast<int>(x), kRamp, 1, kTick, palette().color(QPalette::WindowText));
    const Qt::Alignment side = level == 0 ? Qt::AlignLeft : level == 255 ? Qt::AlignRight : Qt::AlignHCenter;
    draw_label(painter, {x, kRamp + kTick}, side | Qt::AlignTop, QString::number(level));
  }
}
