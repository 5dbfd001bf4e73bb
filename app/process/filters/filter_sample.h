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
  // Shows the part of the picture that begins at this place, or as near to it as the picture's edges allow.
  void move_to(QPoint offset);
  void paintEvent(QPaintEvent*) override;
  void mousePressEvent(QMouseEvent*) override;
  void mouseMoveEvent(QMouseEvent*) override;

  PackedDib image_;
  Change filter_;
  // offset_ is where the top-left corner of the shown part lies in the picture. held_ is the pixel of the picture that
  // the user is dragging.
  QPoint offset_, held_;
};
