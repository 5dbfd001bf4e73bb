#include "app/measure/tool_filter.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>
#include <QStatusTipEvent>
#include <QWidget>

namespace measure {
namespace {

uint64_t g_shape = 0;
const char* const kZoomBox = "ids_zoom";  // stays usable

bool is_input(QEvent::Type type) {
  switch (type) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove:
    case QEvent::Wheel:
    case QEvent::ContextMenu:
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::ShortcutOverride:
      return true;
    default:
      return false;
  }
}

class ToolFilter final : public QObject {
 public:
  void capture(QWidget* window, const QString& awaits) {
    release();
    window_ = window;
    qApp->installEventFilter(this);
    tell(awaits);
  }
  void release() {
    qApp->removeEventFilter(this);
    tell({});
    window_ = nullptr;
  }

  bool eventFilter(QObject* to, QEvent* event) override {
    if (!window_ || !to->isWidgetType() || !is_input(event->type())) return false;
    // Message boxes and lists are windows like any other here: without their input nobody could close them.
    if (QApplication::activeModalWidget() || QApplication::activePopupWidget()) return false;
    auto* const widget = static_cast<QWidget*>(to);
    const bool own = widget == window_ || window_->isAncestorOf(widget);
    if (event->type() == QEvent::ShortcutOverride) {  // no shortcuts: the key itself comes next
      event->accept();
      return true;
    }
    if (own) return false;
    for (const QWidget* w = widget; w; w = w->parentWidget()) {
      if (w->objectName() == kZoomBox) return false;
    }
    if (event->type() == QEvent::MouseButtonPress) {
      window_->setFocus();  // a click has moved it already, and another picture would be the active one
      if (event->spontaneous()) QApplication::beep();
    }
    return true;
  }

 private:
  void tell(const QString& tip) {
    QStatusTipEvent event(tip);
    if (window_) QCoreApplication::sendEvent(window_, &event);
  }
  QPointer<QWidget> window_;
};

ToolFilter& filter() {
  static ToolFilter* const filter = new ToolFilter;  // outlives the application object, which removes it by itself
  return *filter;
}

}  // namespace

void begin_tool_capture(QWidget* window, uint64_t shape, const QString& awaits) {
  filter().capture(window, awaits);
  g_shape = shape;
}

void tool_forget_shape(uint64_t shape) {
  if (shape == 0 || shape != g_shape) return;
  g_shape = 0;
  filter().release();
}

bool tool_holds_input() {
  return g_shape != 0;
}

}  // namespace measure
