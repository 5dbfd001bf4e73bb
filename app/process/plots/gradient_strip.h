// A ramp between two colours, through hue, lightness and saturation: its strip, with a button for each end.
#pragma once
#include <vector>

#include "platform/types.h"
#include "ui/form.h"

namespace ui {
class CColorButton;
}

class CBrenlowGradient : public ui::Form {
  Q_OBJECT
 public:
  explicit CBrenlowGradient(QWidget* parent = nullptr);  // with a rainbow from red to orange
  std::vector<ColorRef> BuildPalette(int count) const;   // the first is the start colour, the last the end colour

 signals:
  void changed();

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  ui::CColorButton *start_, *end_;
};
