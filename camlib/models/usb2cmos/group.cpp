#include "camlib/models/usb2cmos/group.h"

#include <algorithm>

#include "camlib/models/exposure.h"

bool CUsb2CmosGroup::StartSensor(uint32_t index) {
  mode_ = static_cast<int>(index);
  SetResolution(index);
  return InitSensor();
}

void CUsb2CmosGroup::SwitchResolution(uint32_t index, bool entering_still) {
  if (mode_.exchange(static_cast<int>(index)) == static_cast<int>(index)) return;
  Pause(10);
  ReinitMode(entering_still);
}

void CUsb2CmosGroup::SetSpeed(uint16_t level, bool force) {
  if (!sensor_.timing_with_window) return PLHlper::SetSpeed(level, force);
  level = std::min<uint16_t>(level, info().max_speed);
  if (speed_.exchange(level) != level || force) mark_roi_pending();
}

RawRect CUsb2CmosGroup::NormalizeRoi(const RawRect& r) const {
  if (!has(ZENTRIX_FLAG_ROI)) return {};
  const int step = ColumnStep();
  return {r.left / step * step, r.top & ~1, (r.right + step - 1) / step * step, (r.bottom + 1) & ~1};
}

RawRect CUsb2CmosGroup::window(const RawRect& region) const {
  return region == RawRect{} ? RawRect{0, 0, size().width, size().height} : region;
}

void CUsb2CmosGroup::LoadRegisterTable(std::initializer_list<Reg> table) {
  for (const auto& [number, value] : table) {
    if (number == kPause)
      Pause(static_cast<uint32_t>(value));
    else
      Write(number, value);
  }
}

// Sensors take a moment to wake up.
bool CUsb2CmosGroup::WaitForSensor(uint16_t reg, uint16_t identity, uint16_t mask, int reads, uint32_t pause) {
  for (int i = 0; i < reads; i++) {
    if (i) Pause(pause);
    if (uint16_t value = 0; ReadSensor(reg, &value) && (value & mask) == identity) return true;
  }
  return false;
}

uint16_t CUsb2CmosGroup::ExposedLines(uint32_t time) const {
  return exposure_register(std::clamp(time, info().exposure.minimum, info().exposure.maximum), megahertz_, line_);
}

void CUsb2CmosGroup::SetGain(uint16_t percent) {
  int reg = sensor_.gain;
  for (const double factor : {1.0, sensor_.second, sensor_.third, 1.0}) {
    Write(reg, sensor_.gain_code(static_cast<uint32_t>(percent * factor)) + sensor_.gain_base);
    reg += sensor_.next_gain;
  }
}
