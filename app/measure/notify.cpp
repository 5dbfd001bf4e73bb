#include "app/measure/notify.h"

#include "app/base/messages.h"
#include "app/base/shell.h"
#include "app/measure/layers.h"
#include "app/measure/settings.h"

namespace measure {
namespace {

CLayerSet* g_active_layer_set = nullptr;
bool g_broadcasting = false;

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
      if (kAutoPane.read()) shell().show_pane(Dock::Properties);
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
