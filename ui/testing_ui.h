// For tests: finds the controls of a window by their names.
#pragma once
#include <QString>
#include <QWidget>

namespace ui {

// Never returns null: if the window has no control with this name and class, prints a line and ends the test program.
template <class W = QWidget>
W* control(const QWidget& window, const QString& name) {
  for (QWidget* const child : window.findChildren<QWidget*>(name)) {
    if (W* const found = dynamic_cast<W*>(child)) return found;
  }
  qFatal("%s has no control \"%s\" of this class", window.metaObject()->className(), qPrintable(name));
}

}  // namespace ui
