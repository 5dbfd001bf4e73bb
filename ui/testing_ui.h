// For tests: the controls of a window, by name.
#pragma once
#include <QString>
#include <QWidget>

namespace ui {

// Never null: a name that the window lacks, or a control of another class, ends the test program with a line.
template <class W = QWidget>
W* control(const QWidget& window, const QString& name) {
  for (QWidget* const child : window.findChildren<QWidget*>(name)) {
    if (W* const found = dynamic_cast<W*>(child)) return found;
  }
  qFatal("%s has no control \"%s\" of this class", window.metaObject()->className(), qPrintable(name));
}

}  // namespace ui
