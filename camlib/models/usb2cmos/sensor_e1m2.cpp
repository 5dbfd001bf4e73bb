// The sensor of 1280 x 960 pixels with exposures of many minutes. For the longest exposures its clock slows down.
#include <algorithm>
#include <utility>

#include "camlib/models/exposure.h"
#include "camlib/models/usb2cmos/sensors.h"
#include "platform/math.h"

namespace {

enum Register : uint16_t {
  kLine = 0x300C,
  kExposure = 0x3012,
  kRun = 0x301A,
  kMultiplier = 0x3030,
  kPredivider = 0x302E,
  kSystemDivider = 0x302C,
  kPixelDivider = 0x302A,
  kCoarseGain = 0x30B0,  // the coarse gain is in bits 4 and 5
  kFineGain = 0x3EE4,    // the fine gain is in bit 8
};
constexpr int kReset = 1, kStandby = 0x10D8, kRunning = 0x10DE;  // values of kRun
constexpr uint32_t kLongest = 89000000;  // the longest exposure in microseconds at the usual clock
constexpr int kLongestLine = 0xFFFE;

constexpr DirectCmosSensor kSensor{.exposure = kExposure, .timing_with_window = true};

// Returns how many clocks the sensor needs for a line, at this speed level and in a window of this width.
int line_length(int mode, int width, int level) {
  constexpr int kHalf[] = {2500, 2400, 2300, 2400, 2300};
  struct {
    int width, line[5];  // `line` has the line length for each speed level, in windows up to this width
  } constexpr kFull[] = {{1024, {1830, 1630, 1430, 2230, 1830}},
                         {1100, {2000, 1800, 1600, 2400, 2000}},
                         {1150, {2100, 1900, 1700, 2500, 2100}},
                         {1200, {2200, 2000, 1800, 2550, 2150}},
                         {0xFFFF, {2300, 2100, 1900, 2600, 2200}}};
  return mode ? kHalf[level]
              : std::ranges::find_if(kFull, [&](const auto& f) { return width <= f.width; })->line[level];
}

}  // namespace

CUsb2SensorE1M2::CUsb2SensorE1M2(const MemberInfo& info, const CameraOpen& how)
    : CDirectCmosGroup(info, how, kSensor) {}

bool CUsb2SensorE1M2::InitSensor() {
  WaitForSensor(0x3000, 0x2402, 0xFFFF, 5, 30);
  LoadRegisterTable({{kRun, kReset},
                     {kPause, 100},
                     {0x3082, 0x0029},
                     {0x301E, 0},
                     {0x3044, 0},
                     {0x3064, 0x1802},
                     {kRun, kStandby},
                     {0x30D4, 0xC007},
                     {0x30BA, 8},
                     {kRun, kRunning},
                     {kPause, 300},
                     {kRun, kStandby}});
  ApplyRoi();
  return true;
}

void CUsb2SensorE1M2::StopSensor() {
  LoadRegisterTable({{kRun, kReset}, {kPause, 100}});
  Close();
}

void CUsb2SensorE1M2::RestartStream() {
  LoadRegisterTable({{kRun, kRunning}, {kPause, 300}});
  SendReady(0);
}

// Also writes the clock and the line length, since they depend on the window's width.
void CUsb2SensorE1M2::WriteRoi(const RawRect& region) {
  const RawRect r = window(region);
  const bool half = mode() != 0;
  const int step = half ? 2 : 1, last = half ? 1 : -1;
  uint32_t time = info().exposure.standard;
  GetEffectiveExpoTime(&time);
  {
    platform::Lock guard(sensor_lock());
    width_ = r.width();
    Write(kRun, kStandby);
    WriteClock(time);
    LoadRegisterTable({{0x3004, r.left * step},
                       {0x3008, r.right * step + last},
                       {0x3002, r.top * step},
                       {0x3006, r.bottom * step + last},
                       {0x300A, r.height() + 40},
                       {0x3032, half ? 2 : 0},
                       {kPause, 20},
                       {kRun, kRunning}});
  }
  ApplyExposureTime();
}

// Writes the clock and the line length for an exposure of `time` microseconds. Is called while the sensor is in
// standby.
void CUsb2SensorE1M2::WriteClock(uint32_t time) {
  const int level = speed(), quick = mode() ? 5 : 6, divider = level < 3 ? 8 : quick;
  slow_ = time > kLongest;
  const int clocks = 240 / divider;
  KeepLine(line_length(mode(), width_, level));
  megahertz_ = clocks;
  written_line_ = static_cast<int>(time) > mul_div(line(), 0xFFFF, clocks) ? kLongestLine : line();
  LoadRegisterTable({{kMultiplier, slow_ ? 32 : 40},
                     {kPredivider, 2},
                     {kSystemDivider, slow_ ? 6 : 2},
                     {kPixelDivider, slow_ ? 12 : divider},
                     {kLine, written_line_}});
}

void CUsb2SensorE1M2::SetExposureTime(uint32_t time) {
  time = std::clamp(time, info().exposure.minimum, info().exposure.maximum);
  if (slow_ != (time > kLongest)) {
    LoadRegisterTable({{kRun, kStandby}, {kPause, 15}});
    WriteClock(time);
    LoadRegisterTable({{kPause, 20}, {kRun, kRunning}});
  }
  const int length = slow_ || exposure_lines(time, megahertz_, line()) > 0xFFFF ? kLongestLine : line();
  if (std::exchange(written_line_, length) != length) Write(kLine, length);
  const int lines = slow_ ? mul_div(static_cast<int>(time), 16, 3 * length)
                          : static_cast<int>(exposure_lines(time, megahertz_, length));
  Write(kExposure, std::min(lines, 0xFFFF));
}

void CUsb2SensorE1M2::SetGain(uint16_t percent) {
  const int step = GainCode(percent);
  uint16_t coarse = 0, fine = 0;
  // Both registers are read first, since their other bits must stay as they are.
  if (!ReadSensor(kCoarseGain, &coarse) || !ReadSensor(kFineGain, &fine)) return;
  Write(kCoarseGain, (coarse & ~0x30) | step / 2 << 4);
  Write(kFineGain, (fine & ~0x100) | (step & 1) << 8);
}
