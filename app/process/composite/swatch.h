// A colour, shown and written.
#pragma once
#include <QPushButton>

#include "platform/types.h"

// A button filled with a colour. While it is checked it shows the plain face of a button.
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

QString colour_text(ColorRef);            // "Red: 255, Green: 000, Blue: 000"
int colour_distance(ColorRef, ColorRef);  // the sum of the squared differences
