#include "camlib/models/direct_cmos.h"

#include <algorithm>
#include <cmath>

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

void CDirectCmosGroup::SwitchTiming(bool still, uint32_t pause) {
  if (!still) return RewriteTiming();
  {
    platform::Lock guard(sensor_lock());
    WriteLineTiming(0);
  }
  if (pause) Pause(pause);
  ApplyExposureTime();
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
    if (number != kPause)
      Write(number, value);
    else if (value)
      Pause(static_cast<uint32_t>(value));
  }
}

// Reads the sensor's identity up to `reads` times, since sensors take a moment to wake up. Returns whether the right
// value came.
bool CDirectCmosGroup::WaitForSensor(uint16_t reg, uint16_t identity, uint16_t mask, int reads, uint32_t pause) {
  for (int i = 0; i < reads; i++) {
    if (i) Pause(pause);
    if (uint16_t value = 0; ReadSensor(reg, &value) && (value & mask) == identity) return true;
  }
  return false;
}

void CDirectCmosGroup::KeepLine(int clocks, int step, int offset) {
  line_ = clocks;
  line_step_ = step;
  line_offset_ = offset;
  line_times_ = 1;
}

uint32_t CDirectCmosGroup::ExposedLines(double time) const {
  return static_cast<uint32_t>(std::round(time * megahertz_ / line_));
}

void CDirectCmosGroup::SetExposureTime(uint32_t time) {
  uint32_t lines = ExposedLines(std::clamp(time, info().exposure.minimum, info().exposure.maximum));
  if (sensor_.exposure_high) Write(sensor_.exposure_high, static_cast<int>(lines >> 16));
  if (sensor_.line) {
    int times = 1;
    for (; lines > 0xFFFF; lines /= 2) times *= 2;
    if (line_times_.exchange(times) != times) Write(sensor_.line, present_line() / line_step_ + line_offset_);
  }
  Write(sensor_.exposure, static_cast<int>(lines & 0xFFFF));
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

void CLargeCmosGroup::WriteClocks(std::initializer_list<Reg> table, uint32_t pause) {
  Write(kStream, 0);
  {
    Hold hold(*this);
    LoadRegisterTable(table);
  }
  Pause(pause);
}

void CLargeCmosGroup::WritePll(const Pll& pll, int before, int after) {
  WriteClocks({{kPause, before},
               {0x0300, pll[0]},
               {0x0302, pll[1]},
               {0x0308, pll[2]},
               {0x030A, pll[3]},
               {0x0304, pll[4]},
               {kMultiplier, pll[5]},
               {kPause, after}},
              20);
}

void CLargeCmosGroup::WriteArea(const RawRect& part, Corner first, Corner more) {
  const int step = 1 << mode(), last = increment();
  LoadRegisterTable({{0x0344, first.column + part.left * step},
                     {0x0348, first.column + part.right * step - last + more.column},
                     {0x0346, first.row + part.top * step},
                     {0x034A, first.row + part.bottom * step - last + more.row}});
}

void CLargeCmosGroup::WriteOutputSize(int width, int height) {
  // The first two registers turn scaling off.
  LoadRegisterTable({{0x0400, 0}, {0x0404, 16}, {0x034C, width}, {0x034E, height}});
}

void CLargeCmosGroup::SetGain(uint16_t percent) {
  Hold hold(*this);
  CDirectCmosGroup::SetGain(percent);
}
