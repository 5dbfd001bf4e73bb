#include "camlib/models/usb3sony/group.h"

#include <algorithm>

bool CUsb3SonyGroup::AfterOpen() {
  if (!member_.identity) return true;
  const uint32_t interval = member_.late ? 100 : 30;
  if (member_.late) Pause(interval);
  const bool ready = WaitUntil(2000, interval, [&] {
    uint16_t identity = 0;
    return bFX3ReadSonyI2C(0xFFFF, &identity) && identity == member_.identity;
  });
  if (ready && member_.late) ReadBoardVersion();
  return ready;
}

bool CUsb3SonyGroup::WaitForSensor(std::initializer_list<Reg> identity) {
  return WaitUntil(2000, 30, [&] {
    return std::ranges::all_of(identity, [&](const Reg& r) {
      uint8_t value = 0;
      return ReadSensorPlain(static_cast<uint16_t>(r.number), &value) && value == r.value;
    });
  });
}

HRESULT CUsb3SonyGroup::get_FpgaVersion(char version[16]) {
  return Open() ? ReadFpgaVersion(version) : E_UNEXPECTED;
}

void CUsb3SonyGroup::WriteSensor(uint16_t reg, uint8_t value) {
  if (bus_ == I2C)
    bFX3WriteSonyI2C(reg, value);
  else
    bFX3WriteSonySPI(reg, value);
}

void CUsb3SonyGroup::WriteSonyMode(uint16_t mode) {
  bFX2WriteSonyMode(mode);
  Pause(10);
}

int CUsb3SonyGroup::LineLength(uint16_t level) const {
  const SonySpeed& speed = member_.speeds[level];
  const auto& lines = has(ZENTRIX_FLAG_USB3) ? speed.usb3 : speed.usb2;
  return lines[GetResolutionRow(static_cast<uint32_t>(mode()))][IsHighBitDepth()];
}
