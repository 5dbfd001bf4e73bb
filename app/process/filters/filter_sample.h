// A small part of the picture, pixel for pixel, as a filter would leave it. Dragging shows other parts.
#pragma once
#include <QWidget>

#include "platform/change.h"

class FilterSample : public QWidget {
 public:
  explicit FilterSample(QWidget* parent);
  void set_image(const PackedDib&);
  void set_filter(Change);
  void show_corner() { move_to({}); }  // the upper left one

 private:
  void move_to(QPoint offset);  // of the part from the picture's top left corner; it stays inside
  void paintEvent(QPaintEvent*) override;
  void mousePressEvent(QMouseEvent*) override;
  void mouseMoveEvent(QMouseEvent*) override;

  PackedDib image_;
  Change filter_;
  QPoint offset_, held_;  // held_: the picture's pixel under the mouse
};
