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
  bool limited = false;  // whether the time-lapse ends after `images`
  int images = 1;
};
TimeLapse load_autoastro_settings();  // returns the settings of astronomy mode

class TimeLapseBlock : public ui::Form {
 public:
  TimeLapseBlock(const TimeLapse&, QWidget* parent);
  // For OK and Apply: returns false if a number that the user's choices need is wrong; then the user has been told.
  bool check();
  TimeLapse choices() const;  // returns the user's choices; a number that they don't need keeps its former value

 private:
  QRadioButton* every_frame_;
  QCheckBox* limited_;
  ui::CountEdit *interval_, *images_;
};
