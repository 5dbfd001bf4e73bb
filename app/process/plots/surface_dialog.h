// The dialog of the Surface Plot command. It shows an image as a relief, and doesn't change the image.
#pragma once
#include "platform/packed_dib.h"
#include "ui/form.h"

class CSurfaceDlg : public ui::Dialog {
 public:
  CSurfaceDlg(QWidget* parent, const PackedDib&);
};
