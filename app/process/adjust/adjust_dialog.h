// Sliders for tone or colour with live preview: brightness and contrast, colour, gamma, highlights. One dialog; a table
// says what each of the four has.
#pragma once
#include <array>

#include "app/process/commands/live_preview.h"
#include "ui/form.h"

// Positions of the sliders from the top, then the colour model. The opening positions leave the picture as it is.
using AdjustValues = std::array<int, 4>;

struct AdjustSlider {
  int id, label;  // label: the control that shows the value
  int low, high;
};

struct Adjustment {
  Cmd command;
  const char *texts, *undo_key;
  int opening, tick;  // of every slider
  bool tenths;        // the value is a tenth of the position, and the undo entry tells it
  std::array<AdjustSlider, 3> sliders;
  int (*apply)(PackedDib&, const AdjustValues&);  // 0: it could not be done
};

class CAdjustDlg : public ui::Dialog {
 public:
  CAdjustDlg(QWidget* parent, ImageEdit& edit, const Adjustment& kind);
  QString undo_name() const;
  void accept() override;  // with the picture exactly as the sliders stand

 private:
  QWidget* make_models();
  void choose_model(int model);
  QString value_text(int position) const;
  void show_value(size_t slider, int position);

  const Adjustment& kind_;
  AdjustValues values_;
  LivePreview preview_;
};

// OnBrightnessContrast, OnAdjustColor, OnGamma, OnAdjustHms
void run_adjustment(CScopeView&, Cmd command);
