#include "app/process/filters/filter_sample.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "imaging/bitmap/engine.h"
#include "ui/render.h"

FilterSample::FilterSample(QWidget* parent) : QWidget(parent) {
  setFixedSize(256, 256);
  setCursor(Qt::SizeAllCursor);
}

void FilterSample::set_image(const PackedDib& image) {
  image_ = image;
  move_to(offset_);
}

void FilterSample::set_filter(Change filter) {
  filter_ = std::move(filter);
  update();
}

void FilterSample::move_to(QPoint offset) {
  offset_ = {std::max(0, std::min(offset.x(), image_.width() - width())),
             std::max(0, std::min(offset.y(), image_.height() - height()))};
  update();
}

void FilterSample::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), palette().dark());
  PackedDib part = dib_copy_rect(image_, offset_.x(), offset_.y(), std::min(width(), image_.width()),
                                 std::min(height(), image_.height()));
  if (filter_) (void)filter_(part);  // if the filter fails, the part is shown unchanged
  ui::render(painter, part, {}, 1, 1, rect());
}

void FilterSample::mousePressEvent(QMouseEvent* event) {
  held_ = offset_ + event->position().toPoint();
}

void FilterSample::mouseMoveEvent(QMouseEvent* event) {
  if (event->buttons() & Qt::LeftButton) move_to(held_ - event->position().toPoint());
}
