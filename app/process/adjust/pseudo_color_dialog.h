// The Pseudo Color command replaces the table of a grey image by a ramp of colours, with preview.
#pragma once
#include "app/process/edit/preview_dialog.h"

class CPseudoColorDlg : public PreviewDialog {
 public:
  CPseudoColorDlg(QWidget* parent, ImageEdit&);
  QString undo_name() const override;
};
