// Shows a small part of the picture after a filter, at 100 %. Dragging shows other parts.
#pragma once
#include <QWidget>

#include "platform/change.h"

class FilterSample : public QWidget {
 public:
  explicit FilterSample(QWidget* parent);
  void set_image(const PackedDib&);
  void set_filter(Change);
  void show_corner() { move_to({}); }  // shows the upper left corner

 private:
  void move_to(QPoint offset);  // moves the part's corner to this place in the picture; the part stays inside
  void paintEvent(QPaintEvent*) override;
  void mousePressEvent(QMouseEvent*) override;
  void mouseMoveEvent(QMouseEvent*) override;

  PackedDib image_;
  Change filter_;
  QPoint offset_, held_;  // offset_ is the part's corner in the picture, and held_ the picture's pixel under the mouse
};
