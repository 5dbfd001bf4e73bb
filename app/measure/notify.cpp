#include "app/measure/notify.h"

#include <QApplication>
#include <QTimer>

#include "app/base/shell.h"
#include "app/measure/layers.h"
#include "app/measure/settings.h"
#include "app/measure/tool_filter.h"

namespace measure {
namespace {

CLayerSet* g_active_layer_set = nullptr;

// Opens the properties pane. That moves the picture, so while a mouse button is held or a shape is being drawn, the
// function waits and tries again every 50 ms.
void show_properties() {
  static bool waiting = false;
  if (waiting) return;
  if (QApplication::mouseButtons() == Qt::NoButton && !tool_holds_input()) return shell().show_pane(Dock::Properties);
  waiting = true;
  QTimer::singleShot(50, &LayerNotifier::instance(), [] {
    waiting = false;
    if (has_shell() && g_active_layer_set && !g_active_layer_set->selection().empty()) show_properties();
  });
}

// Opens the properties pane if the user wants to see it for new or selected shapes, and updates the state of the
// commands.
void tell_program(LayerNotifyCode code) {
  if (!has_shell()) return;
  if ((code == LN_SHAPES_ADDED || code == LN_SELECTION_NONEMPTY) && kAutoPane.read()) show_properties();
  if (code <= LN_CURRENT_LAYER) shell().refresh_commands();
}

void set_active(CLayerSet* set) {
  if (set == g_active_layer_set) return;
  g_active_layer_set = set;
  emit LayerNotifier::instance().active_set_changed(set);
}

}  // namespace

LayerNotifier& LayerNotifier::instance() {
  static LayerNotifier notifier;
  return notifier;
}

void layer_notify(CLayerSet* set, LayerNotifyCode code) {
  if (code == LN_SET_LOADED) set_active(set);
  emit LayerNotifier::instance().notified(set, code);
  tell_program(code);
}

CLayerSet* active_layer_set() {
  return g_active_layer_set;
}

void layer_set_active_view(const ViewHost* view) {
  set_active(find_layer_set(view));
}

}  // namespace measure
