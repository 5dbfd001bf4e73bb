// The dialog that starts a time-lapse in microscope mode. It asks for interval, number of images, folder and names. OK
// stores the choices for the next time.
#pragma once
#include "app/capture/time_lapse_block.h"

class NamingBlock;

class CAutoDlg : public ui::Dialog {
 public:
  // `raw` is set if the time-lapse saves raw frames, which have only one file type.
  CAutoDlg(QWidget* parent, bool raw);
  TimeLapse choices() const { return timing_->choices(); }
  void accept() override;

 private:
  TimeLapseBlock* timing_;
  NamingBlock* naming_;
};
