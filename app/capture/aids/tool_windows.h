// The dialogs that stay open beside a picture.
#pragma once
#include <QDialog>

inline void CloseToolWindows(QWidget& view) {
  for (QDialog* const dialog : view.findChildren<QDialog*>()) {
    if (dialog->isVisible()) dialog->close();
  }
}

// In the view's corner: what it is about lies in the middle.
inline void show_tool_window(QDialog& dialog, const QWidget& view) {
  dialog.move(view.mapToGlobal(QPoint()));
  dialog.show();
}
