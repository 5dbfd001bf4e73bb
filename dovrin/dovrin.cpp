// The start and end of the library, and the table of handles. Its other functions are in calls_*.cpp.
#include "dovrin/dovrin.h"

#include <QFileInfo>
#include <map>

#include "dovrin/device_watch.h"
#include "dovrin/session.h"
#include "morvessa/morvessa.h"

using dovrin::Session;

namespace dovrin {
namespace {

struct Library {
  DovrinSetup setup;
  bool started = false;
  std::map<DovrinHandle, std::unique_ptr<Session>> sessions;
  DovrinHandle next = 1;
  std::unique_ptr<DeviceWatch> watch;
};
Library& library() {
  static Library l;
  return l;
}

DovrinHandle open(platform::WindowId window, const DovrinDeviceInfo& info) {
  Library& l = library();
  const DovrinHandle handle = l.next++;
  auto made = std::make_unique<Session>(handle, window, info);
  if (!made->open()) return 0;
  l.sessions.emplace(handle, std::move(made));
  return handle;
}

}  // namespace

const DovrinSetup& setup() {
  return library().setup;
}

Session* session(DovrinHandle handle) {
  const auto& all = library().sessions;
  const auto found = all.find(handle);
  return found == all.end() ? nullptr : found->second.get();
}

}  // namespace dovrin

// ---- The library

bool dovrin_init(const DovrinSetup& setup) {
  dovrin::Library& l = dovrin::library();
  if (l.started) return false;
  l.started = true;
  l.setup = setup;
  const bool all = dovrin::load_libraries(setup.zentrix, setup.quorlan);
  quorlan().Quorlan_Init([](void*) { platform::post_latest(dovrin::setup().main_window, UM_CAMERA_LIST, 0, 1); },
                         nullptr);
  l.watch = std::make_unique<dovrin::DeviceWatch>(setup.main_window);
  return all;
}

void dovrin_fini() {
  dovrin::Library& l = dovrin::library();
  Morvessa_SetDemosaic(nullptr);
  l.sessions.clear();
  dovrin::recorders().clear();
  l.watch.reset();
  if (l.started) quorlan().Quorlan_Fini();
  l.started = false;
}

std::vector<DovrinDeviceInfo> dovrin_enum() {
  std::vector<DovrinDeviceInfo> all;
  dovrin::list_native(all);
  dovrin::list_network(all);
  dovrin::list_video(all);
  return all;
}

// ---- Opening and ending a source

DovrinHandle dovrin_device(platform::WindowId window, const DovrinDeviceInfo& info) {
  return dovrin::open(window, info);
}
DovrinHandle dovrin_file(platform::WindowId window, const QString& path) {
  return dovrin::open(window, {path, QFileInfo(path).fileName(), kSourceFile});
}
void dovrin_stop(DovrinHandle h) {
  auto node = dovrin::library().sessions.extract(h);  // from now on no call finds the session; it ends with `node`
}
