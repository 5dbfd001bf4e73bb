#include "app/process/composite/hue_slider.h"

#include <QPainter>
#include <QSlider>
#include <QStyle>
#include <QVBoxLayout>
#include <algorithm>
#include <array>

#include "app/process/composite/swatch.h"
#include "imaging/bitmap/hls_color.h"
#include "ui/theme.h"

namespace {

constexpr int kHues = 360, kStripHeight = 20;

const std::array<ColorRef, kHues>& GetHueTable() {
  static const auto table = [] {
    std::array<ColorRef, kHues> hues;
    for (size_t i = 0; i < hues.size(); ++i) hues[i] = HlsColor(static_cast<float>(i), 0.5f, 1).rgb();
    return hues;
  }();
  return table;
}

int NearestHue(ColorRef colour) {
  const auto& hues = GetHueTable();
  const auto nearest = std::ranges::min_element(hues, {}, [&](ColorRef hue) { return colour_distance(hue, colour); });
  return static_cast<int>(nearest - hues.begin());
}

}  // namespace

CGradient::CGradient(QWidget* parent) : QWidget(parent), slider_(new QSlider(Qt::Horizontal, this)) {
  slider_->setObjectName("hue");
  slider_->setRange(0, kHues - 1);
  slider_->setMinimumWidth(kHues * 3 / 4);
  setFocusProxy(slider_);
  auto* const column = new QVBoxLayout(this);
  column->setContentsMargins(0, kStripHeight + 2, 0, 0);
  column->addWidget(slider_);
  connect(slider_, &QSlider::valueChanged, this,
          [this](int hue) { emit picked(GetHueTable()[static_cast<size_t>(hue)]); });
}

void CGradient::show_nearest(ColorRef colour) {
  const QSignalBlocker quiet(slider_);
  slider_->setValue(NearestHue(colour));
}

// Paints the strip of hues. It is as wide as the range in which the middle of the slider's handle moves, so that the
// handle is always below its hue.
void CGradient::paintEvent(QPaintEvent*) {
  const int inset = style()->pixelMetric(QStyle::PM_SliderLength, nullptr, slider_) / 2, span = width() - 2 * inset;
  QPainter painter(this);
  if (!isEnabled()) painter.setOpacity(0.3);
  for (int x = 0; x < span; ++x)
    painter.fillRect(inset + x, 0, 1, kStripHeight,
                     ui::to_qcolor(GetHueTable()[static_cast<size_t>(x * kHues / span)]));
}
