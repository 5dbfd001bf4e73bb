// The interval and the number of images of a time-lapse, and their controls.
#pragma once
#include "ui/form.h"

namespace ui {
class CountEdit;
}
class QCheckBox;
class QRadioButton;

struct TimeLapse {
  static constexpr int kLongestInterval = 3600, kMostImages = 99999;
  bool every_frame = false;  // whether every frame is taken; if not, an image is taken every `interval` seconds
  int interval = 1;
  bool limited = false;  // whether the number of images is limited to `images`
  int images = 1;
};
TimeLapse load_autoastro_settings();  // returns the time-lapse settings of astronomy mode

class TimeLapseBlock : public ui::Form {
 public:
  TimeLapseBlock(const TimeLapse&, QWidget* parent);
  // Returns whether all numbers that the choices need are valid; if one isn't, tells the user. Call this before OK or
  // Apply takes the choices.
  bool check();
  TimeLapse choices() const;  // returns the user's choices; a number that isn't needed for them keeps its former value

 private:
  QRadioButton* every_frame_;
  QCheckBox* limited_;
  ui::CountEdit *interval_, *images_;
};
