// The circle of the 360 pure hues from red on: a strip, and a slider below it.
#pragma once
#include <QWidget>

#include "platform/types.h"

class QSlider;

class CGradient : public QWidget {
  Q_OBJECT
 public:
  explicit CGradient(QWidget* parent = nullptr);
  void show_nearest(ColorRef);  // moves the slider, without a signal

 signals:
  void picked(ColorRef);  // the user moved the slider

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  QSlider* slider_;
};
