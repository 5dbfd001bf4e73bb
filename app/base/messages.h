// Numbers of the messages and broadcasts that more than one folder speaks of. They belong to their receivers.
#pragma once

// Shell::broadcast, ViewPart::notify
constexpr unsigned UM_CANCEL_TOOL = 1144;            // a modal dialog or menu opens, a window is created
constexpr unsigned UM_TEMPERATURE_UNIT = 1231;       // g_temperature_celsius may have changed
constexpr unsigned UM_FULL_SCREEN_ENDED = 1232;      // the main frame shows again
constexpr unsigned UM_LAYER_NOTIFY = 1230;           // units, calibration or decimals have changed; w: the layer code
constexpr unsigned UM_MAGNIFICATION_CHANGED = 1138;  // the table or the current magnification
constexpr unsigned UM_MARKERS_CHANGED = 1926;        // what is drawn over live pictures, or whether captures have it
constexpr unsigned UM_STATUS_CLICKED = 1133;         // to the active view's parts; w: the StatusPane
