// Numbers of the messages and broadcasts that more than one folder speaks of. They belong to their receivers.
#pragma once

// Shell::broadcast, ViewPart::notify
constexpr unsigned UM_CANCEL_TOOL = 1144;            // a modal dialog or menu opens, a window is created
constexpr unsigned UM_CURSOR_CHANGED = 1229;         // the measuring cursor's style
constexpr unsigned UM_LAYER_NOTIFY = 1230;           // units, calibration or decimals have changed; w: the layer code
constexpr unsigned UM_MAGNIFICATION_CHANGED = 1138;  // the table or the current magnification

// To the main frame, from the capture library's threads
constexpr unsigned UM_CAMERA_LIST = 1426;    // cameras come or go
constexpr unsigned UM_NET_SNAPSHOT = 2137;   // a network camera's still image is there
