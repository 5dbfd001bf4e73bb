// The options of a trigger sequence: whether its images are shown in windows or saved. OK stores the choices. The live
// window reads them for each image, so the caller has nothing to pass on.
//
// ui::Modal<CSequenceOptionsDlg>(parent, raw).run();
#pragma once
#include "ui/form.h"

class NamingBlock;
class QRadioButton;

class CSequenceOptionsDlg : public ui::Dialog {
 public:
  CSequenceOptionsDlg(QWidget* parent, bool raw);  // `raw` is set if raw frames are captured, which are always saved
  void accept() override;

 private:
  QRadioButton* save_;
  NamingBlock* naming_;
};
