// Tells when cameras are plugged in or pulled out: their files come and go.
#pragma once
#include <QFileSystemWatcher>
#include <QTimer>
#include <vector>

#include "dovrin/dovrin.h"

namespace dovrin {

class DeviceWatch {
 public:
  explicit DeviceWatch(platform::WindowId window);  // which gets UM_CAMERA_LIST

 private:
  std::vector<DovrinDeviceInfo> known_;
  QFileSystemWatcher files_;
  QTimer settle_;
};

}  // namespace dovrin
