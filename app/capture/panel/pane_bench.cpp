// Runs the camera pane beside a running camera, with all groups open and a visible histogram. Measures how busy the
// main thread is, and for how long a step of the slowest slider occupies the thread.
#include <QApplication>
#include <QElapsedTimer>
#include <QSlider>
#include <QTimer>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "app/capture/devices.h"
#include "app/capture/module.h"
#include "app/capture/panel/camera_pane.h"
#include "app/imagewin/testing_shell.h"
#include "ui/testing_ui.h"

namespace {

double thread_ms() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) * 1e-6;
}

void run_for(int milliseconds) {
  QEventLoop loop;
  QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
  loop.exec();
}

void measure() {
  const FakeShell shell([](ViewHost& host, Where kind) { return capture_module().parts(host, kind); });
  panel::CCameraPane pane;
  pane.show();
  open_source(dovrin_enum().at(0));
  run_for(1000);
  for (panel::Section* section : pane.sections()) section->set_collapsed(false);
  // set_collapsed() doesn't tell the groups that they are open. The pane tells them as soon as a setting changes, and
  // only then the histogram gets its data.
  ui::control<QAbstractButton>(pane, "auto_exposure")->click();
  run_for(100);
  pane.ensureWidgetVisible(ui::control(pane, "graph"));

  QElapsedTimer wall;
  wall.start();
  const double busy = thread_ms();
  run_for(5000);
  std::printf("ratio: pane with histogram, main thread/wall = %.3f\n",
              (thread_ms() - busy) / static_cast<double>(wall.elapsed()));

  constexpr int kSteps = 200;
  double slowest = 0;
  for (QSlider* slider : pane.findChildren<QSlider*>()) {
    if (!slider->isEnabled() || !slider->isVisible()) continue;
    const double start = thread_ms();
    for (int i = 0; i < kSteps; ++i) slider->setValue(slider->minimum() + i % 2);
    slowest = std::max(slowest, (thread_ms() - start) / kSteps);
  }
  std::printf("ratio: pane slider step/1 ms = %.3f\n", slowest);
}

}  // namespace

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  setenv("PLATFORM_SETTINGS", ":memory:", 0);
  setenv("ZENTRIX_SIM", "Usb3CooledCcd1M43", 1);
  const QApplication app(argc, argv);
  dovrin_init({.zentrix = "libzentrix_sim.so"});
  measure();
  dovrin_fini();
}
