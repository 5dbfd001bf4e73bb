// A graph as an image of its own.
#pragma once

class QWidget;

// Opens what the control shows in a new image window; tells the user when memory is short.
void capture_graph(QWidget& graph);
