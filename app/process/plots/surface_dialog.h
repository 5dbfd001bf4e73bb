// The Surface Plot command shows an image as a relief, with its scale and colours. It changes nothing.
#pragma once
#include "platform/packed_dib.h"
#include "ui/form.h"

class CSurfaceDlg : public ui::Dialog {
 public:
  CSurfaceDlg(QWidget* parent, const PackedDib&);
};
