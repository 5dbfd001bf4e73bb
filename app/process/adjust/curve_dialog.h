// The Curve command: tone curves for all colours and for each, with preview. Apply records the picture and goes on
// from the one before the command; Cancel returns to the last Apply.
#pragma once
#include "app/process/edit/preview_dialog.h"

class CCurve3Ctrl;
class QLayout;

class CCurve3Dlg : public PreviewDialog {
 public:
  CCurve3Dlg(QWidget* parent, ImageEdit&);
  QString undo_name() const override;
  void accept() override;

 private:
  void show_curves();
  QLayout* make_choices(bool colour);

  CCurve3Ctrl* curves_;
};
