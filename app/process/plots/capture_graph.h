// Opens a graph as an image.
#pragma once

class QWidget;

// Opens a picture of the control in a new image window; tells the user if memory is short.
void capture_graph(QWidget& graph);
