#include "camlib/models/usb2cmos/sensor_3m1.h"

#include <algorithm>

#include "camlib/models/exposure.h"
#include "camlib/models/gain_codes.h"

namespace {

enum Register : uint16_t {
  kFirstRow = 1,
  kFirstColumn = 2,
  kRows = 3,  // less one
  kColumns = 4,
  kHorizontalBlank = 5,
  kVerticalBlank = 6,
  kExposure = 9,
  kClock = 10,
  kRestart = 11,
  kReset = 13,
  kReadMode = 30,
  kRowReduction = 34,
  kColumnReduction = 35,
  kGain = 43,  // and the three behind it: one for each colour
};

struct Mode {
  int first_row, first_column, reduction;
  uint16_t code;            // of the reduction
  int overhead, shortest;   // of a line, in pixel clocks
  uint16_t still_blank[2];  // when a still is taken
} constexpr kModes[] = {
    {20, 32, 1, 0x00, 369, 647, {899, 100}},
    {20, 32, 2, 0x11, 695, 1305, {349, 150}},
    {22, 36, 3, 0x22, 1013, 1947, {349, 150}},
};
constexpr double kMegahertz = 48;
constexpr int kStillDivider = 4;

}  // namespace

CUsb2Sensor3M1::CUsb2Sensor3M1(const MemberInfo& info, const CameraOpen& how, const Timing* timing)
    : CUsb2CmosGroup(info, how), timing_(timing), mode_(info.first_index) {}

bool CUsb2Sensor3M1::StartSensor(uint32_t index) {
  mode_ = static_cast<int>(index);
  SetResolution(index);
  InitSensor();
  ApplyRoi();
  return true;
}

void CUsb2Sensor3M1::InitSensor() {
  bFX2WriteSensor(kClock, 0x8000);
  bFX2WriteSensor(kReset, 1);
  Pause(10);
  bFX2WriteSensor(kReset, 0);
  Pause(10);
  bFX2WriteSensor(kFirstRow, 21);
  bFX2WriteSensor(kFirstColumn, 33);
  bFX2WriteSensor(32, 0);
  bFX2WriteSensor(kReadMode, IsTriggerMode() ? 0x8740 : 0x8040);
  bFX2WriteSensor(78, 48);
  bFX2WriteSensor(73, 0);
}

void CUsb2Sensor3M1::StopSensor() {
  bFX2WriteSensor(kReset, 1);
  Close();
}

void CUsb2Sensor3M1::WriteWindow(const RawRect& window) {
  const Mode& mode = kModes[mode_];
  bFX2WriteSensor(kFirstRow, static_cast<uint16_t>(mode.first_row + window.top * mode.reduction));
  bFX2WriteSensor(kFirstColumn, static_cast<uint16_t>(mode.first_column + window.left * mode.reduction));
  bFX2WriteSensor(kRows, static_cast<uint16_t>(window.height() * mode.reduction - 1));
  bFX2WriteSensor(kColumns, static_cast<uint16_t>(window.width() * mode.reduction - 1));
  bFX2WriteSensor(kRowReduction, mode.code);
  bFX2WriteSensor(kColumnReduction, mode.code);
}

void CUsb2Sensor3M1::WriteBlanks(int divider, uint16_t horizontal, uint16_t vertical, int width) {
  bFX2WriteSensor(kClock, static_cast<uint16_t>(0x8000 | divider / 2));
  bFX2WriteSensor(kHorizontalBlank, horizontal);
  bFX2WriteSensor(kVerticalBlank, vertical);
  blank_ = horizontal;
  width_ = width;
}

void CUsb2Sensor3M1::WriteRoi(const RawRect& window) {
  const ResolutionEntry& size = info().size[mode_];
  const RawRect sent = window.empty() ? RawRect{0, 0, size.width, size.height} : window;
  WriteWindow(sent);
  const Timing& timing = timing_[speed()];
  WriteBlanks(timing.divider, timing.blank[mode_].horizontal, timing.blank[mode_].vertical, sent.width());
  ApplyExposureTime();
}

void CUsb2Sensor3M1::SetExposureTime(uint32_t time) {
  WriteExposure(time, timing_[speed()].divider);
}

void CUsb2Sensor3M1::WriteExposure(uint32_t time, int divider) {
  const Mode& mode = kModes[mode_];
  const int line = std::max(mode.shortest, width_ + blank_ + mode.overhead) * divider;
  time = std::clamp(time, info().exposure.minimum, info().exposure.maximum);
  bFX2WriteSensor(kExposure, exposure_register(time, kMegahertz, line));
}

void CUsb2Sensor3M1::SetGain(uint16_t percent) {
  for (uint16_t colour = 0; colour < 4; colour++) bFX2WriteSensor(kGain + colour, gain_3m1(percent) + 256);
}

// The full picture of the present mode, at the slowest clock.
void CUsb2Sensor3M1::ReinitMode() {
  const ResolutionEntry& size = info().size[mode_];
  WriteWindow({0, 0, size.width, size.height});
  const auto [horizontal, vertical] = kModes[mode_].still_blank;
  WriteBlanks(kStillDivider, horizontal, vertical, size.width);
}

void CUsb2Sensor3M1::SwitchResolution(uint32_t index, bool entering_still) {
  if (static_cast<int>(index) == mode_) return;
  Pause(10);
  mode_ = static_cast<int>(index);
  if (entering_still) {
    ReinitMode();
    Pause(5);
    if (const auto p = pipeline()) WriteExposure(isp_exposure(p.get()).time, kStillDivider);
    bFX2WriteSensor(kRestart, 1);
  } else {
    mark_roi_pending();  // the next frame brings window and timing back
  }
  Pause(20);
}
