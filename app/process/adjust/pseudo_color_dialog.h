// The dialog of the Pseudo Color command, which replaces the colour table of a grey image by a ramp of colours.
#pragma once
#include "app/process/edit/preview_dialog.h"

class CPseudoColorDlg : public PreviewDialog {
 public:
  CPseudoColorDlg(QWidget* parent, ImageEdit&);
  QString undo_name() const override;
};
