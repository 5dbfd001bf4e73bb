// The dialog for a time-lapse in microscope mode: interval, number of images, folder and names. OK keeps the choices
// for the next time.
#pragma once
#include "app/capture/time_lapse_block.h"

class NamingBlock;

class CAutoDlg : public ui::Dialog {
 public:
  CAutoDlg(QWidget* parent, bool raw);  // `raw` is for captures of raw frames, which have only one file type
  TimeLapse choices() const { return timing_->choices(); }
  void accept() override;

 private:
  TimeLapseBlock* timing_;
  NamingBlock* naming_;
};
