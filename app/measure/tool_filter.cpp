#include "app/measure/tool_filter.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenuBar>
#include <QPointer>
#include <QStatusTipEvent>
#include <QToolBar>

#include "app/base/shell.h"
#include "app/measure/shape.h"

namespace measure {
namespace {

uint64_t g_shape = 0;

class ToolFilter final : public QObject {
 public:
  void capture(QWidget* window, const QString& awaits, std::function<void()> end) {
    release();
    window_ = window;
    end_ = std::move(end);
    qApp->installEventFilter(this);
    tell(awaits);
  }
  void release() {
    qApp->removeEventFilter(this);
    tell({});
    window_ = nullptr;
  }
  void end() {
    if (window_) end_();
  }

  bool eventFilter(QObject* to, QEvent* event) override {
    if (!window_ || !to->isWidgetType()) return false;
    // Events in message boxes and open lists don't end the shape.
    if (QApplication::activeModalWidget() || QApplication::activePopupWidget()) return false;
    auto* const widget = static_cast<QWidget*>(to);
    const bool own = widget == window_ || window_->isAncestorOf(widget);
    if (event->type() == QEvent::ShortcutOverride && own && is_no_command(*static_cast<QKeyEvent*>(event))) {
      event->accept();
      return true;
    }
    if (event->type() != QEvent::MouseButtonPress || own) return false;
    for (const QWidget* w = widget; w; w = w->parentWidget()) {
      // The commands of menus and tool bars end the shape by themselves.
      if (qobject_cast<const QMenuBar*>(w) || qobject_cast<const QToolBar*>(w)) return false;
    }
    end();
    return false;
  }

 private:
  // Returns whether this key must not run its command now: Delete drops the shape that is being drawn, and letters
  // belong to a text whose dialog isn't open yet.
  static bool is_no_command(const QKeyEvent& key) {
    if (key.key() == Qt::Key_Delete) return true;
    const Shape* const shape = find_shape(g_shape);
    const bool typed = !key.text().isEmpty() && key.text().front().isPrint() && !(key.modifiers() & ~Qt::ShiftModifier);
    return shape && shape->type == kKindText && typed;
  }
  void tell(const QString& tip) {
    QStatusTipEvent event(tip);
    if (window_) QCoreApplication::sendEvent(window_, &event);
    if (has_shell()) shell().refresh_commands();  // Undo may be enabled or disabled now
  }
  QPointer<QWidget> window_;
  std::function<void()> end_;
};

ToolFilter& filter() {
  // The filter is never deleted. This does no harm: when the application object is destroyed, it drops its event
  // filters.
  static ToolFilter* const filter = new ToolFilter;
  return *filter;
}

}  // namespace

void begin_tool_capture(QWidget* window, uint64_t shape, const QString& awaits, std::function<void()> end) {
  filter().capture(window, awaits, std::move(end));
  g_shape = shape;
}

void tool_forget_shape(uint64_t shape) {
  if (shape == 0 || shape != g_shape) return;
  g_shape = 0;
  filter().release();
}

void tool_end_shape() {
  filter().end();
}

bool tool_holds_input() {
  return g_shape != 0;
}

}  // namespace measure
