#include "app/process/plots/capture_graph.h"

#include <QWidget>

#include "app/base/shell.h"
#include "lintavo/lintavo.h"
#include "ui/ask.h"
#include "ui/render.h"

void capture_graph(QWidget& graph) {
  if (PackedDib image = ui::from_qimage(graph.grab().toImage())) {
    shell().open_image({.image = std::move(image)});
  } else {
    ui::ask(&graph, lintavo_string("ids_memory"));
  }
}
