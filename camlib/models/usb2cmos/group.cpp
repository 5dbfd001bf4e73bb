#include "camlib/models/usb2cmos/group.h"

#include <algorithm>

void CUsb2CmosGroup::SetSpeed(uint16_t level, bool force) {
  level = std::min<uint16_t>(level, info().max_speed);
  if (speed_.exchange(level) != level || force) mark_roi_pending();
}
