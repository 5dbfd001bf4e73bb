// Notices when cameras are plugged in or pulled out: their device files then appear in /dev or vanish.
#pragma once
#include <QFileSystemWatcher>
#include <QTimer>
#include <vector>

#include "dovrin/dovrin.h"

namespace dovrin {

class DeviceWatch {
 public:
  explicit DeviceWatch(platform::WindowId window);  // `window` gets UM_CAMERA_LIST when cameras come or go

 private:
  std::vector<DovrinDeviceInfo> known_;
  QFileSystemWatcher files_;
  QTimer settle_;
};

}  // namespace dovrin
