// The library itself: the table of handles, and the life of a source. Its other functions stand in calls_*.cpp.
#include "dovrin/dovrin.h"

#include <QDir>
#include <QFileInfo>
#include <QFileSystemWatcher>
#include <QTimer>
#include <map>

#include "dovrin/session.h"
#include "morvessa/morvessa.h"

using dovrin::Session;

namespace dovrin {
namespace {

// Tells when cameras are plugged in or pulled out: their files come and go.
class DeviceWatch {
 public:
  explicit DeviceWatch(platform::WindowId window) : window_(window), known_(dovrin_enum()) {
    settle_.setSingleShot(true);
    settle_.setInterval(700);  // a camera's files come one after the other, and its access rights last
    files_.addPath("/dev");
    const QString usb = "/dev/bus/usb";
    for (const QString& bus : QDir(usb).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) files_.addPath(usb + '/' + bus);
    QObject::connect(&files_, &QFileSystemWatcher::directoryChanged, &settle_, [this] { settle_.start(); });
    QObject::connect(&settle_, &QTimer::timeout, &settle_, [this] {
      if (std::vector now = dovrin_enum(); now != known_) {
        known_ = std::move(now);
        platform::post_latest(window_, UM_CAMERA_LIST, 0, 1);
      }
    });
  }

 private:
  const platform::WindowId window_;
  std::vector<DovrinDeviceInfo> known_;
  QFileSystemWatcher files_;
  QTimer settle_;
};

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

using dovrin::session;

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

// ---- A source

DovrinHandle dovrin_device(platform::WindowId window, const DovrinDeviceInfo& info) {
  return dovrin::open(window, info);
}
DovrinHandle dovrin_file(platform::WindowId window, const QString& path) {
  return dovrin::open(window, {path, QFileInfo(path).fileName(), kSourceFile});
}
HRESULT dovrin_start(DovrinHandle h, const DovrinStartFlags& flags) {
  Session* const s = session(h);
  return s ? s->start(flags) : E_INVALIDARG;
}
void dovrin_stop(DovrinHandle h) {
  auto node = dovrin::library().sessions.extract(h);  // from now on nobody finds it
}
DovrinInterface dovrin_get_interface(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->faces() : DovrinInterface{};
}

DovrinState dovrin_get_state(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->state() : kStateStopped;
}
void dovrin_set_state(DovrinHandle h, DovrinState state) {
  if (Session* const s = session(h)) s->set_state(state);
}
bool dovrin_fsource(DovrinHandle h) {
  Session* const s = session(h);
  return s && s->info.kind <= kSourceVideo;
}
bool dovrin_fpreviewing(DovrinHandle h) {
  return dovrin_get_state(h) != kStateStopped;
}
bool dovrin_fcapturing(DovrinHandle h) {
  Session* const s = session(h);
  return s && s->recorder.running();
}
bool dovrin_fbroadcasting(DovrinHandle h) {
  Session* const s = session(h);
  return s && s->broadcaster.running();
}
void dovrin_reset(DovrinHandle h) {
  if (Session* const s = session(h)) s->reset();
}
void dovrin_notify(DovrinHandle h, int event, int /*value*/) {
  if (Session* const s = session(h)) s->notify(event);
}
void dovrin_put_trigger(DovrinHandle h, int mode, int /*state*/) {
  if (Session* const s = session(h)) s->put_trigger(mode);
}

// ---- Sizes

QSize dovrin_video_size(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->size(false) : QSize();
}
QSize dovrin_stillimage_size(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->size(true) : QSize();
}
std::vector<DovrinCapability> dovrin_get_capability(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->sizes(false) : std::vector<DovrinCapability>{};
}
std::vector<DovrinCapability> dovrin_get_stillimage_capability(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->sizes(true) : std::vector<DovrinCapability>{};
}
bool dovrin_has_stillimage(DovrinHandle h) {
  Session* const s = session(h);
  return s && s->info.kind == kSourceVideo && !s->source->sizes(true).empty();
}
bool dovrin_set_esize(DovrinHandle h, uint32_t size, bool still) {
  Session* const s = session(h);
  if (!s) return false;
  if (!still) s->reset();
  return s->source->set_size(size, still);
}

// ---- Files

int64_t dovrin_get_seek(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->duration() : 0;
}
int64_t dovrin_get_pos(DovrinHandle h) {
  Session* const s = session(h);
  return s ? s->source->position() : 0;
}
void dovrin_set_pos(DovrinHandle h, int64_t position) {
  if (Session* const s = session(h)) s->seek(position);
}
