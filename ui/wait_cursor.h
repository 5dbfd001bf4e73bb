// Shows the wait cursor over the whole program as long as an object of this class exists. Objects may be nested.
#pragma once
#include <QCursor>
#include <QGuiApplication>

namespace ui {

class WaitCursor {
 public:
  WaitCursor() { QGuiApplication::setOverrideCursor(Qt::WaitCursor); }
  ~WaitCursor() { QGuiApplication::restoreOverrideCursor(); }
  WaitCursor(const WaitCursor&) = delete;
  WaitCursor& operator=(const WaitCursor&) = delete;
};

}  // namespace ui
