// A graph as an image of its own.
#pragma once

class QWidget;

// In place of dib_capture_window (dib_grab_screen_rect, dib_from_ddb) and g_open_dib_hook.
// Opens what the control shows in a new image window; tells the user when memory is short.
void capture_graph(QWidget& graph);
