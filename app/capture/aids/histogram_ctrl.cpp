#include "app/capture/aids/histogram_ctrl.h"

#include <QPainter>
#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "platform/math.h"
#include "ui/theme.h"

namespace {

constexpr int kMargin = 6, kTickLength = 4, kWidthForScale = 100, kWidthForCurves = 16;

constexpr struct {
  int bins, step, last;
} kTicks[] = {{256, 50, 200}, {1024, 200, 800}, {4096, 500, 3500}, {16384, 2500, 15000}, {65536, 10000, 50000}};

// Returns the curve of a channel. If several bins are drawn in the same column of pixels, only the largest one counts.
// Otherwise the line would jump up and down between full and empty bins, and hide the other channels: if samples have
// many bits, a tone curve leaves most bins empty.
QPolygon curve(std::span<const uint32_t> counts, const QRect& plot, bool linear) {
  const auto scaled = [&](uint32_t count) { return linear ? count : std::log10(std::max(1u, count)); };
  const double top = scaled(std::ranges::max(counts));
  if (top == 0) return {};
  const size_t bins = counts.size(), width = static_cast<size_t>(plot.width());
  QPolygon points;
  for (size_t first = 0, end; first < bins; first = end) {
    const size_t column = (first * width + bins / 2) / bins;
    end = std::min(bins, ((column + 1) * bins - bins / 2 + width - 1) / width);
    const uint32_t largest = std::ranges::max(counts.subspan(first, end - first));
    points << QPoint(plot.left() + static_cast<int>(column),
                     plot.bottom() - round_int(plot.height() * scaled(largest) / top));
  }
  return points;
}

}  // namespace

CHistogramCtrl::CHistogramCtrl(QWidget* parent) : QWidget(parent) {
  setAttribute(Qt::WA_OpaquePaintEvent);
  QFont small = font();
  small.setPointSize(7);
  setFont(small);
}

void CHistogramCtrl::SetHistogram(RawHistogram histogram) {
  histogram_ = std::move(histogram);
  update();
}

void CHistogramCtrl::set_linear(bool linear) {
  linear_ = linear;
  update();
}

void CHistogramCtrl::paint_scale(QPainter& painter, const QRect& plot) const {
  const int bins = static_cast<int>(histogram_.bins);
  const QRect band(plot.left() + 2, plot.height() + kTickLength, plot.width() - 4, fontMetrics().height());
  painter.drawText(band, Qt::AlignLeft, QString::number(0));
  painter.drawText(band, Qt::AlignRight, QString::number(bins - 1));
  for (const auto& ticks : kTicks) {
    for (int value = ticks.step; ticks.bins == bins && value <= ticks.last; value += ticks.step) {
      const int x = plot.left() + plot.width() * value / bins;
      painter.drawLine(x, plot.bottom(), x, plot.bottom() + kTickLength);
      painter.drawText(QRect(x - 100, band.top(), 200, band.height()), Qt::AlignHCenter, QString::number(value));
    }
  }
}

void CHistogramCtrl::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), ui::theme_back_color());
  const QRect frame = rect().adjusted(0, 0, 0, -fontMetrics().height() - kTickLength);
  // The plot is narrower than its frame: otherwise the frame would hide the peak of clipped pixels.
  const QRect plot = frame.adjusted(kMargin, 0, -kMargin, 0);
  if (plot.isEmpty()) return;
  const size_t bins = histogram_.bins, channels = bins ? histogram_.counts.size() / bins : 0;
  painter.setPen(ui::theme_text_color());
  if (channels && plot.width() > kWidthForScale) paint_scale(painter, plot);
  for (size_t i = 0; i < channels && plot.width() >= kWidthForCurves; ++i) {
    constexpr Qt::GlobalColor kColours[] = {Qt::red, Qt::green, Qt::blue};
    if (channels > 1) painter.setPen(kColours[i]);
    painter.drawPolyline(curve(std::span(histogram_.counts).subspan(i * bins, bins), plot, linear_));
  }
  painter.setPen(ui::theme_text_color());
  painter.drawRect(frame.adjusted(0, 0, -1, -1));
}
