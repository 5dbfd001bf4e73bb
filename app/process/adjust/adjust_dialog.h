// Sliders for tone or colour with live preview: brightness and contrast, colour, gamma, highlights. One dialog; a table
// says what each of the four has.
#pragma once
#include <array>
#include <vector>

#include "app/process/edit/preview_dialog.h"
#include "imaging/bitmap/engine.h"

class QSlider;

// Positions of the sliders from the top, then the colour model. The opening positions leave the picture as it is.
using AdjustValues = std::array<int, 4>;

struct AdjustSlider {
  const char* name;  // null: there is no such slider
  int low, high;
};

struct Adjustment {
  Cmd command;
  const char *texts, *undo_key;
  int opening, tick;  // of every slider
  bool tenths;        // the value is a tenth of the position, and the undo entry tells it
  std::array<AdjustSlider, 3> sliders;
  Result (*apply)(PackedDib&, const AdjustValues&);
};

class CAdjustDlg : public PreviewDialog {
 public:
  CAdjustDlg(QWidget* parent, ImageEdit& edit, const Adjustment& kind);
  QString undo_name() const override;

 private:
  QWidget* make_models();
  void choose_model(DibColorModel);
  QString value_text(int position) const;
  void show_value(size_t slider, int position);

  const Adjustment& kind_;
  AdjustValues values_;
  struct Row {
    QLabel* name;
    QSlider* slider;
    QLabel* value;
  };
  std::vector<Row> rows_;
};

void run_adjustment(CScopeView&, Cmd command);
