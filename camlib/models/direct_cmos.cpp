#include "camlib/models/direct_cmos.h"

#include <algorithm>

#include "camlib/models/exposure.h"

bool CDirectCmosGroup::StartSensor(uint32_t index) {
  mode_ = static_cast<int>(index);
  SetResolution(index);
  return InitSensor();
}

void CDirectCmosGroup::SwitchResolution(uint32_t index, bool entering_still) {
  if (mode_.exchange(static_cast<int>(index)) == static_cast<int>(index)) return;
  Pause(10);
  ReinitMode(entering_still);
}

void CDirectCmosGroup::SetSpeed(uint16_t level, bool force) {
  if (!sensor_.timing_with_window) return PLHlper::SetSpeed(level, force);
  level = std::min<uint16_t>(level, info().max_speed);
  if (speed_.exchange(level) != level || force) mark_roi_pending();
}

RawRect CDirectCmosGroup::NormalizeRoi(const RawRect& r) const {
  if (!has(ZENTRIX_FLAG_ROI)) return {};
  const int step = ColumnStep();
  return {r.left / step * step, r.top & ~1, (r.right + step - 1) / step * step, (r.bottom + 1) & ~1};
}

RawRect CDirectCmosGroup::window(const RawRect& region) const {
  return region == RawRect{} ? RawRect{0, 0, size().width, size().height} : region;
}

void CDirectCmosGroup::LoadRegisterTable(std::initializer_list<Reg> table) {
  for (const auto& [number, value] : table) {
    if (number == kPause)
      Pause(static_cast<uint32_t>(value));
    else
      Write(number, value);
  }
}

// Sensors take a moment to wake up.
bool CDirectCmosGroup::WaitForSensor(uint16_t reg, uint16_t identity, uint16_t mask, int reads, uint32_t pause) {
  for (int i = 0; i < reads; i++) {
    if (i) Pause(pause);
    if (uint16_t value = 0; ReadSensor(reg, &value) && (value & mask) == identity) return true;
  }
  return false;
}

uint16_t CDirectCmosGroup::ExposedLines(uint32_t time) const {
  return exposure_register(std::clamp(time, info().exposure.minimum, info().exposure.maximum), megahertz_, line_);
}

void CDirectCmosGroup::SetGain(uint16_t percent) {
  int reg = sensor_.gain;
  for (const double factor : {1.0, sensor_.second, sensor_.third, 1.0}) {
    Write(reg, sensor_.gain_code(static_cast<uint32_t>(percent * factor)) + sensor_.gain_base);
    reg += sensor_.next_gain;
  }
}

// ---- Large sensors

void CLargeCmosGroup::StopSensor() {
  LoadRegisterTable({{kReset, 0x100}, {kPause, 100}});
  Close();
}

void CLargeCmosGroup::WritePll(const Pll& pll) {
  LoadRegisterTable({{kStream, 0}, {kPause, 10}});
  {
    Hold hold(*this);
    const uint16_t* value = pll.data();
    for (const int reg : {0x0300, 0x0302, 0x0308, 0x030A, 0x0304, int{kMultiplier}}) Write(reg, *value++);
    Pause(5);
  }
  Pause(20);
}

void CLargeCmosGroup::WriteReadout(const RawRect& region, const Readout& readout) {
  const RawRect r = window(region);
  const int step = 1 << mode(), last = increment();
  const auto& [column, row] = readout.first;
  Hold hold(*this);
  LoadRegisterTable({{0x0344, column + r.left * step},
                     {0x0348, column + r.right * step - last + readout.more},
                     {0x0346, row + r.top * step},
                     {0x034A, row + r.bottom * step - last + readout.more_rows},
                     {0x3040, readout.mode}});
  if (readout.timing) Write(0x3016, readout.timing);
  LoadRegisterTable({{0x0400, 0},  // no scaling
                     {0x0404, 16},
                     {0x034C, r.width() + readout.more},
                     {0x034E, r.height() + readout.more_rows}});
  if (readout.frame) Write(0x300A, readout.frame);
  if (readout.line) Write(kLine, readout.line);
}

void CLargeCmosGroup::SetGain(uint16_t percent) {
  Hold hold(*this);
  CDirectCmosGroup::SetGain(percent);
}
