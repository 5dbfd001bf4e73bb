// The options of a trigger sequence: its images are shown in windows, or saved. OK sets the folder of captures, which
// the live window asks for each image: its caller has nothing to hand over.
//
//   ui::Modal<CSequenceOptionsDlg>(parent, raw).run();
#pragma once
#include "ui/form.h"

class NamingBlock;
class QRadioButton;

class CSequenceOptionsDlg : public ui::Dialog {
 public:
  CSequenceOptionsDlg(QWidget* parent, bool raw);  // raw: the pane's capture format; such frames are always saved
  void accept() override;

 private:
  QRadioButton* save_;
  NamingBlock* naming_;
};
