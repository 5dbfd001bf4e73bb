#include "app/process/plots/gradient_strip.h"

#include <QHBoxLayout>
#include <QPainter>
#include <algorithm>

#include "imaging/bitmap/hls_color.h"
#include "ui/color_button.h"
#include "ui/theme.h"

namespace {
constexpr int kStrip = 256, kGap = 12;
}

CBrenlowGradient::CBrenlowGradient(QWidget* parent)
    : Named(parent), start_(add<ui::CColorButton>("start")), end_(add<ui::CColorButton>("end")) {
  start_->set_color(make_color(255, 0, 0));
  end_->set_color(make_color(255, 128, 64));
  auto* const line = new QHBoxLayout(this);
  line->setContentsMargins(0, 0, 0, 0);
  line->setSpacing(kStrip + 2 * kGap);
  for (ui::CColorButton* const button : {start_, end_}) {
    button->setAutoDefault(false);
    line->addWidget(button);
    connect(button, &ui::CColorButton::color_picked, this, [this] {
      update();
      emit changed();
    });
  }
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
  localise("IDD_GRADIENT");
}

std::vector<ColorRef> CBrenlowGradient::BuildPalette(int count) const {
  const HlsColor from(start_->chosen()), to(end_->chosen());
  const auto steps = static_cast<float>(std::max(1, count - 1));
  // Black, white and grey have no hue, so the ramp keeps the hue of its other end.
  const float end_hue = to.saturation() > 0 ? to.hue() : from.hue();
  const float start_hue = from.saturation() > 0 ? from.hue() : end_hue;
  float hue = start_hue, lightness = from.lightness(), saturation = from.saturation();
  std::vector<ColorRef> colours;
  for (int i = 0; i < count; ++i) {
    // The ends get exactly the chosen colours, since the sum of the steps may be a level too small.
    colours.push_back(i == 0 ? from.rgb() : i == count - 1 ? to.rgb() : HlsColor(hue, lightness, saturation).rgb());
    hue = std::clamp(hue + (end_hue - start_hue) / steps, 0.0f, 360.0f);
    lightness = std::clamp(lightness + (to.lightness() - from.lightness()) / steps, 0.0f, 1.0f);
    saturation = std::clamp(saturation + (to.saturation() - from.saturation()) / steps, 0.0f, 1.0f);
  }
  return colours;
}

void CBrenlowGradient::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  int x = (width() - kStrip) / 2;
  for (const ColorRef colour : BuildPalette(kStrip))
    painter.fillRect(x++, (height() - 20) / 2, 1, 20, ui::to_qcolor(colour));
}
