// Draws the ramp of levels under a histogram, from black to the channel's colour, with its scale.
#pragma once
#include <QWidget>

#include "app/process/plots/graph_style.h"

class CRefGraph : public QWidget {
 public:
  explicit CRefGraph(QWidget* parent = nullptr);
  void set_channel(Channel);

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  Channel channel_ = kChannelAll;
};
