#include "app/imagewin/browser/folder_watch.h"

#include <dirent.h>
#include <poll.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <thread>
#include <unordered_map>

#include "app/base/image_files.h"
#include "platform/clock.h"
#include "platform/event.h"
#include "platform/file.h"
#include "platform/mutex.h"

namespace {

// If no change is reported for this many milliseconds, the folder's modification time is checked, since servers don't
// report the changes of other machines.
constexpr int kLookAgain = 5000;
constexpr std::chrono::seconds kLongestEnd{1};
// The shortest pause between two readings of the folder, in milliseconds, so that a running capture doesn't keep the
// disk busy.
constexpr uint64_t kPause = 200;

struct Running {
  platform::Mutex mutex;
  platform::Condition ended;
  int count GUARDED_BY(mutex) = 0;
};
Running& running() {
  // Never deleted: a thread that hangs may come back after everything else has ended.
  static Running* const threads = new Running;
  return *threads;
}

// Returns whether the name has an image's extension. Files with such names are listed without being read, even damaged
// ones. Of other files the content is examined.
bool image_name(const std::string& name) {
  const size_t dot = name.rfind('.');
  return dot != name.npos && opens_here(Morvessa_ExtFmt(name.substr(dot)));
}

int64_t modified_ns(const struct stat& info) {
  return info.st_mtim.tv_sec * int64_t{1000000000} + info.st_mtim.tv_nsec;
}

void sort_by_name(std::vector<FolderFile>& files) {
  const QCollator order = name_order();
  std::vector<std::pair<QCollatorSortKey, size_t>> keys;
  keys.reserve(files.size());
  for (size_t i = 0; i < files.size(); ++i) {
    keys.emplace_back(order.sortKey(QString::fromStdString(files[i].name)), i);
  }
  std::sort(keys.begin(), keys.end(), [&](const auto& a, const auto& b) {
    const int by = a.first.compare(b.first);
    return by ? by < 0 : files[a.second].name < files[b.second].name;
  });
  std::vector<FolderFile> sorted;
  sorted.reserve(files.size());
  for (const auto& key : keys) sorted.push_back(std::move(files[key.second]));
  files = std::move(sorted);
}

}  // namespace

QCollator name_order() {
  const QLocale system = QLocale::system();
  // English is used instead of the locale "C", whose order doesn't sort by numbers.
  QCollator order(system.language() == QLocale::C ? QLocale(QLocale::English) : system);
  order.setNumericMode(true);
  order.setCaseSensitivity(Qt::CaseInsensitive);
  return order;
}

void run_aside(std::function<void()> work) {
  Running& all = running();
  {
    const platform::Lock lock(all.mutex);
    ++all.count;
  }
  std::thread([&all, work = std::move(work)]() mutable {
    work();
    work = nullptr;
    const platform::Lock lock(all.mutex);
    --all.count;
    all.ended.notify_all();
  }).detach();
}

struct FolderWatch::State {
  platform::WindowId to;
  std::string folder;
  uint64_t id;
  platform::Event stop{true};
  std::atomic<bool> stopped{false};
  // Files without an image's extension, and whether their content is an image.
  std::unordered_map<std::string, std::pair<FolderFile, bool>> looked_into;

  bool is_image(const FolderFile& file) {
    if (image_name(file.name)) return true;
    if (file.size == 0) return false;
    const auto known = looked_into.find(file.name);
    if (known != looked_into.end() && known->second.first == file) return known->second.second;
    const bool found = opens_here(Morvessa_Kind(folder + '/' + file.name));
    looked_into[file.name] = {file, found};
    return found;
  }

  FolderFiles read() {
    FolderFiles found;
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
    if (!entries) {
      found.error = platform::error_text(errno);
      return found;
    }
    while (const dirent* entry = readdir(entries.get())) {
      if (stopped) return found;
      struct stat info;
      if (entry->d_name[0] == '.' || fstatat(dirfd(entries.get()), entry->d_name, &info, 0) != 0 ||
          !S_ISREG(info.st_mode))
        continue;
      FolderFile file{entry->d_name, static_cast<uint64_t>(info.st_size), modified_ns(info)};
      if (is_image(file)) found.files.push_back(std::move(file));
    }
    sort_by_name(found.files);
    return found;
  }

  void follow() {
    struct Changes {
      int fd = inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
      ~Changes() {
        if (fd >= 0) close(fd);
      }
    } changes;
    // The watch begins before the first reading, so that no change in between is missed. If inotify fails, only the
    // folder's modification time is checked, every few seconds.
    if (changes.fd >= 0) {
      inotify_add_watch(changes.fd, folder.c_str(),
                        IN_CREATE | IN_CLOSE_WRITE | IN_MOVE | IN_DELETE | IN_ATTRIB | IN_DELETE_SELF | IN_MOVE_SELF);
    }
    FolderFiles told;
    for (bool first = true; !stopped; first = false) {
      struct stat before {};
      (void)stat(folder.c_str(), &before);
      const uint64_t start = platform::tick_ms();
      FolderFiles now = read();
      if (stopped) return;
      if (first || now.files != told.files || now.error != told.error) {
        told = now;
        platform::post_message(to, kRead, id, 0, std::move(now));
      }
      const uint64_t pause = std::max(kPause, 5 * (platform::tick_ms() - start));
      if (stop.wait(static_cast<int64_t>(pause))) return;
      if (!wait_for_change(changes.fd, before)) return;
    }
  }

  // Waits until the folder changes. `before` describes the folder as it was before the last reading. Returns false if
  // the watch was stopped.
  bool wait_for_change(int changes, const struct stat& before) {
    for (;;) {
      pollfd waits[] = {{stop.descriptor(), POLLIN, 0}, {changes, POLLIN, 0}};
      const int ready = poll(waits, 2, kLookAgain);
      if (stopped) return false;
      if (ready > 0 && waits[1].revents) {
        char events[4096];
        while (::read(changes, events, sizeof events) > 0) {
        }
        return true;
      }
      struct stat now {};
      if (stat(folder.c_str(), &now) != 0 || modified_ns(now) != modified_ns(before)) return true;
    }
  }
};

FolderWatch::FolderWatch(platform::WindowId to, std::string folder) : state_(std::make_shared<State>()) {
  static std::atomic<uint64_t> ids{0};
  state_->to = to;
  state_->folder = std::move(folder);
  state_->id = ++ids;
  run_aside([state = state_] { state->follow(); });
}

void FolderWatch::wait_for_all() {
  Running& all = running();
  platform::Lock lock(all.mutex);
  const auto end = std::chrono::steady_clock::now() + kLongestEnd;
  while (all.count > 0 && all.ended.wait_until(lock, end) == std::cv_status::no_timeout) {
  }
}

FolderWatch::~FolderWatch() {
  state_->stopped = true;
  state_->stop.set();
}

uint64_t FolderWatch::id() const {
  return state_->id;
}
