// A button that shows a colour, and functions that describe and compare colours.
#pragma once
#include <QPushButton>

#include "platform/types.h"

// A button that is filled with its colour. While it is checked, its colour is hidden, and it looks like any other
// button.
class CExtraColorButton : public QPushButton {
 public:
  explicit CExtraColorButton(QWidget* parent = nullptr);

  ColorRef colour() const { return colour_; }
  void set_colour(ColorRef);
  QSize sizeHint() const override;

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  ColorRef colour_ = make_color(192, 192, 192);
};

QString colour_text(ColorRef);            // returns a text such as "Red: 255, Green: 000, Blue: 000"
int colour_distance(ColorRef, ColorRef);  // returns the sum of the squared differences in red, green and blue
