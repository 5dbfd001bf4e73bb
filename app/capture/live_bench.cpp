// Runs a live window with a 20-megapixel camera at 20 frames a second. Measures how busy the main thread is, and
// whether the used memory stays the same during an hour's worth of frames (small ones, as fast as possible).
#include <QApplication>
#include <QElapsedTimer>
#include <QTimer>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <thread>

#include "app/capture/devices.h"
#include "app/capture/live_run.h"
#include "app/capture/module.h"
#include "app/imagewin/testing_shell.h"
#include "dovrin/testing_camera.h"

namespace {

double thread_seconds() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

double resident_mb() {
  long pages = 0;
  std::ifstream("/proc/self/statm") >> pages >> pages;
  return static_cast<double>(pages) * 4096 / 1e6;
}

void run_for(int milliseconds) {
  QEventLoop loop;
  QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
  loop.exec();
}

std::unique_ptr<FakeShell> open_window() {
  auto shell =
      std::make_unique<FakeShell>([](ViewHost& host, Where kind) { return capture_module().parts(host, kind); });
  shell->area.resize(1600, 1000);
  dovrin_install(FakeCamera::api());
  open_source(dovrin_enum().at(0));
  run_for(2000);
  return shell;
}

}  // namespace

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  setenv("PLATFORM_SETTINGS", ":memory:", 1);
  const QApplication app(argc, argv);
  {
    FakeCamera camera({.sizes = {{5472, 3648}}, .interval_ms = 50});
    const auto shell = open_window();
    const unsigned before = dovrin_get_property(current_live_run()->handle()).frames.toUInt();
    const double busy = thread_seconds();
    QElapsedTimer wall;
    wall.start();
    run_for(10000);
    const double seconds = static_cast<double>(wall.elapsed()) / 1000;
    const unsigned frames = dovrin_get_property(current_live_run()->handle()).frames.toUInt() - before;
    std::printf("%.1f frames a second\n", frames / seconds);
    std::printf("ratio: live main thread/wall = %.3f\n", (thread_seconds() - busy) / seconds);
  }
  {
    FakeCamera camera({.sizes = {{320, 240}}});
    const auto shell = open_window();
    const auto send = [&](int frames) {
      std::atomic<bool> done = false;
      std::thread sender([&] {
        for (int i = 0; i < frames; i += 100) camera.send(100);
        done = true;
      });
      while (!done) run_for(20);
      sender.join();
    };
    send(2000);
    const double first = resident_mb();
    send(72000);
    std::printf("%.0f MB, then %.0f MB\n", first, resident_mb());
    std::printf("ratio: live memory after an hour/before = %.3f\n", resident_mb() / first);
  }
}
