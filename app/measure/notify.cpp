#include "app/measure/notify.h"

#include <QApplication>
#include <QTimer>

#include "app/base/messages.h"
#include "app/base/shell.h"
#include "app/measure/layers.h"
#include "app/measure/settings.h"
#include "app/measure/tool_filter.h"

namespace measure {
namespace {

CLayerSet* g_active_layer_set = nullptr;
bool g_broadcasting = false;

// Not before the mouse is free and the shape complete: a pane that comes moves the picture.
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

// What the rest of the program needs to know.
void tell_program(CLayerSet* set, LayerNotifyCode code) {
  if (!has_shell()) return;
  switch (code) {
    case LN_UNIT_TABLE:
    case LN_CURRENT_UNIT:
      shell().refresh_boxes();
      [[fallthrough]];
    case LN_ANGLE_UNIT:
    case LN_DECIMALS:
      g_broadcasting = true;
      shell().broadcast(UM_LAYER_NOTIFY, static_cast<uintptr_t>(code));
      g_broadcasting = false;
      break;
    case LN_SHAPES_ADDED:
    case LN_SELECTION_NONEMPTY:
      if (kAutoPane.read()) show_properties();
      break;
    default:
      break;
  }
  if (set && code <= LN_CURRENT_LAYER) shell().refresh_commands();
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
  if (g_layer_blob_loading) return;
  if (code == LN_SET_LOADED) set_active(set);
  emit LayerNotifier::instance().notified(set, code);
  tell_program(set, code);
}

void layer_broadcast_received(LayerNotifyCode code) {
  if (!g_broadcasting) emit LayerNotifier::instance().notified(nullptr, code);
}

CLayerSet* active_layer_set() {
  return g_active_layer_set;
}

void layer_set_active_view(const ViewHost* view) {
  set_active(find_layer_set(view));
}

}  // namespace measure
