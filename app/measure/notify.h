// Whoever shows measurements hears here of every change to them. A change is complete before it is told.
// User-interface thread only.
#pragma once
#include <QObject>

class ViewHost;

namespace measure {

class CLayerSet;

enum LayerNotifyCode : int {
  LN_LAYERS_CLEARED = 0,  // all layers of a set were deleted
  LN_SET_RESET = 1,       // a set was made, or starts over because the live picture has another size
  LN_SET_LOADED = 2,      // stored layers replaced a set's
  LN_CALIBRATION = 3,
  LN_IMAGE_BOUNDS = 4,
  LN_LAYER_ADDED = 5,  // or has another name
  LN_LAYER_REMOVED = 6,
  LN_LAYER_VISIBILITY = 7,
  LN_CURRENT_LAYER = 8,
  LN_SHAPE_ORDER = 9,
  LN_SHAPES_ADDED = 10,
  LN_SHAPES_REMOVED = 11,
  LN_SHAPE_GEOMETRY = 12,
  LN_SHAPE_APPEARANCE = 13,
  LN_SELECTION = 14,
  LN_SELECTION_NONEMPTY = 15,  // behind LN_SELECTION, when the new selection isn't empty
  LN_SHAPE_RENAMED = 16,
  // These concern all sets; the set is null.
  LN_UNIT_TABLE = 17,
  LN_CURRENT_UNIT = 18,
  LN_ANGLE_UNIT = 19,
  LN_DECIMALS = 20,
  LN_ANGLE_UNITS_SHOWN = 21,
  // 22 is LN_RESERVED: nobody sends it.
  LN_SHAPES_OFFSET = 23,  // all shapes of all layers went with the image
};

// Panes connect to it. With the first three codes everything they show may have changed.
class LayerNotifier : public QObject {
  Q_OBJECT
 public:
  static LayerNotifier& instance();
 signals:
  void notified(measure::CLayerSet* set, measure::LayerNotifyCode code);
  void active_set_changed(measure::CLayerSet* set);  // null: none
};

// The one way to tell a change. Dropped while stored layers are being read.
void layer_notify(CLayerSet*, LayerNotifyCode);
// set_current_unit tells the whole program by itself; from there it comes here.
void layer_broadcast_received(LayerNotifyCode);

// The set that the panes show: that of the active image window, or one that was just loaded. Null: none.
CLayerSet* active_layer_set();
void layer_set_active_view(const ViewHost*);  // null: the browser, the gallery, no window

}  // namespace measure
