#include "app/process/composite/swatch.h"

#include <QPainter>

#include "lintavo/lintavo.h"
#include "ui/theme.h"

CExtraColorButton::CExtraColorButton(QWidget* parent) : QPushButton(parent) {
  setAutoDefault(false);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void CExtraColorButton::set_colour(ColorRef colour) {
  colour_ = colour;
  update();
}

QSize CExtraColorButton::sizeHint() const {
  const int height = fontMetrics().height() + 8;
  return {height * 3 / 2, height};
}

void CExtraColorButton::paintEvent(QPaintEvent* event) {
  QPushButton::paintEvent(event);
  QPainter(this).fillRect(rect().adjusted(3, 3, -3, -3),
                          isChecked() ? palette().color(QPalette::Button) : ui::to_qcolor(colour_));
}

QString colour_text(ColorRef colour) {
  return format_text("%s: %03d, %s: %03d, %s: %03d", lintavo_string("ids_red"), red_of(colour),
                     lintavo_string("ids_green"), green_of(colour), lintavo_string("ids_blue"), blue_of(colour));
}

int colour_distance(ColorRef a, ColorRef b) {
  const int red = red_of(a) - red_of(b), green = green_of(a) - green_of(b), blue = blue_of(a) - blue_of(b);
  return red * red + green * green + blue * blue;
}
