// The Curve command: tone curves for all colours together and for each one, with preview. The curves always apply to
// the picture from before the command. Apply adds an undo entry with the picture as shown, and Cancel returns to the
// last Apply.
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
