// Chooses the colour of a channel: a hue, one of seven fixed colours, or the colour of a dye.
#pragma once
#include <vector>

#include "app/process/composite/dye_file.h"
#include "ui/form.h"

class CExtraColorButton;
class CGradient;
class QComboBox;

class CDialogSelectColor : public ui::Dialog {
 public:
  CDialogSelectColor(QWidget* parent, const QString& file_name, ColorRef current);
  ColorRef selected() const;

 private:
  void select(ColorRef, bool of_dye);

  std::vector<DyeRecord> dyes_;
  CGradient* hues_;
  QComboBox* dye_;
  CExtraColorButton *dye_swatch_, *selected_;
  QLabel* selected_text_;
};
