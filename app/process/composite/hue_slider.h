// Chooses one of the 360 pure hues, which begin with red: a strip of colours, and a slider below it.
#pragma once
#include <QWidget>

#include "platform/types.h"

class QSlider;

class CGradient : public QWidget {
  Q_OBJECT
 public:
  explicit CGradient(QWidget* parent = nullptr);
  void show_nearest(ColorRef);  // moves the slider, and emits no signal

 signals:
  void picked(ColorRef);  // emitted when the user has moved the slider

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  QSlider* slider_;
};
