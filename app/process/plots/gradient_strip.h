// A ramp between two colours through hue, lightness and saturation: a strip with a button for each end.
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
  explicit CBrenlowGradient(QWidget* parent = nullptr);  // at first the ramp runs from red through all hues to orange
  // Returns `count` colours, which begin with the start colour and end with the end colour.
  std::vector<ColorRef> BuildPalette(int count) const;

 signals:
  void changed();

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  ui::CColorButton *start_, *end_;
};
