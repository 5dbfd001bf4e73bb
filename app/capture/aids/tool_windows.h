// The dialogs that stay open beside a picture.
#pragma once
#include <QDialog>

inline void CloseToolWindows(QWidget& view) {
  for (QDialog* const dialog : view.findChildren<QDialog*>()) {
    if (dialog->isVisible()) dialog->close();
  }
}
