// Shows the histogram of an image, with level, count and percentile under the mouse. It changes nothing.
#pragma once
#include "app/process/plots/graph_style.h"
#include "platform/packed_dib.h"
#include "ui/form.h"

class CHisDlg : public ui::Dialog {
 public:
  CHisDlg(QWidget* parent, const PackedDib&);

 private:
  int64_t pixels_between(int first, int last) const;
  void UpdateRangeTexts(const QString& levels, int64_t count, int64_t share);

  const Histograms counts_;
  const int64_t pixels_;
  Channel channel_ = kChannelAll;
  QLabel *level_, *count_, *percentile_;
};
