#include "dovrin/device_watch.h"

#include <QDir>

namespace dovrin {

DeviceWatch::DeviceWatch(platform::WindowId window) : known_(dovrin_enum()) {
  settle_.setSingleShot(true);
  // The list of cameras is read 700 ms after the last change, since a camera's files appear one after the other, and
  // get their access rights last.
  settle_.setInterval(700);
  files_.addPath("/dev");
  const QString usb = "/dev/bus/usb";
  for (const QString& bus : QDir(usb).entryList(QDir::Dirs | QDir::NoDotAndDotDot)) files_.addPath(usb + '/' + bus);
  QObject::connect(&files_, &QFileSystemWatcher::directoryChanged, &settle_, [this] { settle_.start(); });
  QObject::connect(&settle_, &QTimer::timeout, &settle_, [this, window] {
    if (std::vector now = dovrin_enum(); now != known_) {
      known_ = std::move(now);
      platform::post_latest(window, UM_CAMERA_LIST, 0, 1);
    }
  });
}

}  // namespace dovrin
