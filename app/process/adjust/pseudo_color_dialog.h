// The Pseudo Color command: a ramp of colours in place of a grey image's table, with preview.
#pragma once
#include "app/process/edit/preview_dialog.h"

class CPseudoColorDlg : public PreviewDialog {
 public:
  CPseudoColorDlg(QWidget* parent, ImageEdit&);
  QString undo_name() const override;
};
