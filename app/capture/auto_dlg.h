// Time-lapse in microscope mode: how often, how many, where to. OK keeps the choices for the next time.
#pragma once
#include "ui/form.h"

class NamingBlock;

class CAutoDlg : public ui::Dialog {
 public:
  CAutoDlg(QWidget* parent, bool raw);  // raw: the pane's capture format, which has one file type

  QString folder() const;
  bool capture_all() const;  // every frame; else one each interval() seconds
  int interval() const;
  bool limit() const;
  int times() const;

  void accept() override;

 private:
  void enable();
  NamingBlock* naming_;
};
