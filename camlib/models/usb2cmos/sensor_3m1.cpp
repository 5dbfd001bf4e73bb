// The sensor of 2048 x 1536 pixels, and cameras that use the middle of its picture.
#include <algorithm>

#include "camlib/models/gain_codes.h"
#include "camlib/models/usb2cmos/sensors.h"
#include "camlib/models/usb2cmos/shared_registers.h"

namespace {

enum Register : uint16_t { kClock = 10, kReadMode = 30 };

struct Readout {
  int first_row, first_column, step;
  uint16_t reduction;
  // Clocks of a line besides its pixels and its blank, and the least length of a line in clocks.
  int overhead, shortest;
} constexpr kReadouts[] = {
    {20, 32, 1, 0x00, 369, 647},
    {20, 32, 2, 0x11, 695, 1305},
    {22, 36, 3, 0x22, 1013, 1947},
};
constexpr int clock_code(int divider) {  // divider is 1, 2 or 4
  return 0x8000 | divider / 2;
}
constexpr int kStillDivider = 4;
constexpr CUsb2Sensor3M1::Blank kStillBlank[] = {{899, 100}, {349, 150}, {349, 150}};

constexpr DirectCmosSensor kSensor{
    .exposure = kExposure,
    .line = kClock,
    .gain = kGain,
    .next_gain = 1,
    .gain_code = gain_3m1,
    .gain_base = 256,
    .timing_with_window = true,
};
constexpr DirectCmosSensor kSensor1M9 = [] {
  DirectCmosSensor sensor = kSensor;
  sensor.timing_with_window = false;
  return sensor;
}();
constexpr CUsb2Sensor3M1::Program kProgram1M9{{
    {4, {{899, 100}, {349, 150}}},
    {2, {{1199, 100}, {699, 150}}},
    {2, {{899, 100}, {349, 150}}},
    {1, {{1499, 100}, {999, 150}}},
    {1, {{1199, 100}, {699, 150}}},
    {1, {{899, 100}, {349, 150}}},
}};

}  // namespace

constinit const CUsb2Sensor3M1::Program CUsb2Sensor3M1::kQuick{{
    {4, {{153, 100}, {281, 100}, {257, 60}}},
    {2, {{353, 150}, {181, 100}, {357, 50}}},
    {2, {{153, 100}, {81, 50}, {257, 40}}},
    {1, {{553, 200}, {281, 150}, {457, 60}}},
    {1, {{353, 150}, {181, 100}, {357, 50}}},
    {1, {{153, 100}, {81, 50}, {257, 40}}},
}};

CUsb2Sensor3M1::CUsb2Sensor3M1(const MemberInfo& info, const CameraOpen& how, const Program& program, int small_step)
    : CUsb2Sensor3M1(info, how, program, small_step, kSensor) {}

void CUsb2Sensor3M1::ResetSensor(uint32_t pause) {
  const int wait = static_cast<int>(pause);
  LoadRegisterTable({{kClock, 0x8000}, {kReset, 1}, {kPause, wait}, {kReset, 0}, {kPause, wait}});
  LoadRegisterTable({{kFirstRow, 21},
                     {kFirstColumn, 33},
                     {32, 0},
                     {kReadMode, IsTriggerMode() ? 0x8740 : 0x8040},
                     {78, 48},
                     {73, 0}});
}

bool CUsb2Sensor3M1::InitSensor() {
  ResetSensor(10);
  ApplyRoi();
  return true;
}

void CUsb2Sensor3M1::StopSensor() {
  Write(kReset, 1);
  Close();
}

void CUsb2Sensor3M1::WriteWindow(const RawRect& part, int divider, Blank blank) {
  const auto& [row, column, step, reduction, overhead, shortest] = kReadouts[mode()];
  LoadRegisterTable({{kFirstRow, row + part.top * step},
                     {kFirstColumn, column + part.left * step},
                     {kRows, part.height() * step - 1},
                     {kColumns, part.width() * step - 1},
                     {kRowReduction, reduction},
                     {kColumnReduction, reduction},
                     {kClock, clock_code(divider)},
                     {kHorizontalBlank, blank.horizontal},
                     {kVerticalBlank, blank.vertical}});
  CountLine(mode(), part.width(), divider, blank);
}

void CUsb2Sensor3M1::CountLine(int readout, int width, int divider, Blank blank) {
  const Readout& r = kReadouts[readout];
  const int length = std::max(r.shortest, width + blank.horizontal + r.overhead);
  KeepLine(length * divider, 2 * length, clock_code(1));
  megahertz_ = 48;
}

void CUsb2Sensor3M1::WriteRoi(const RawRect& region) {
  const Level& level = program_[speed()];
  WriteWindow(window(region), level.divider, level.blank[mode()]);
  ApplyExposureTime();
}

void CUsb2Sensor3M1::ReinitMode(bool still) {
  if (still) {
    WriteWindow(window({}), kStillDivider, kStillBlank[mode()]);
    Pause(5);
    ApplyExposureTime();
    Write(kRestart, 1);
  } else {
    RewriteTiming();
  }
  Pause(20);
}

// ---- Cameras that read only the middle of the sensor

CUsb2Sensor1M9::CUsb2Sensor1M9(const MemberInfo& info, const CameraOpen& how)
    : CUsb2Sensor3M1(info, how, kProgram1M9, 2, kSensor1M9) {}

bool CUsb2Sensor1M9::InitSensor() {
  ResetSensor(30);
  WriteMiddle(TakeCrop());
  RewriteTiming();
  return true;
}

CUsb2Sensor1M9::Crop CUsb2Sensor1M9::TakeCrop() {
  platform::Lock guard(crop_lock_);
  cropped_ = mode() == 1 && crop_.on;
  return cropped_ ? crop_ : Crop{};
}

void CUsb2Sensor1M9::WriteMiddle(const Crop& crop) {
  const auto write_area = [&](int x, int y, const ResolutionEntry& area) {
    LoadRegisterTable(
        {{kFirstRow, 188 + y}, {kFirstColumn, 256 + x}, {kRows, area.height - 1}, {kColumns, area.width - 1}});
  };
  write_area(0, 0, info().size[0]);
  const int reduction = kReadouts[crop.on ? 0 : mode()].reduction;
  LoadRegisterTable({{kRowReduction, reduction}, {kColumnReduction, reduction}});
  if (crop.on) write_area(crop.x, crop.y, size());
}

void CUsb2Sensor1M9::WriteLineTiming(uint16_t level) {
  const int divider = kProgram1M9[level].divider;
  const Blank blank = kProgram1M9[level].blank[mode()];
  LoadRegisterTable(
      {{kHorizontalBlank, blank.horizontal}, {kVerticalBlank, blank.vertical}, {kClock, clock_code(divider)}});
  CountLine(cropped_ ? 0 : mode(), size().width, divider, blank);
}

void CUsb2Sensor1M9::ReinitMode(bool still) {
  const Crop crop = TakeCrop();
  SwitchTiming(still, 5);
  WriteMiddle(crop);
  LoadRegisterTable({{kRestart, 1}, {kPause, 5}});
}

HRESULT CUsb2Sensor1M9::put_RoiMode(int on, int x, int y) {
  platform::Lock guard(crop_lock_);
  // x and y are made even, so that the region begins with the same colour of the sensor's colour filter as the whole
  // picture. Otherwise its colours would be wrong.
  crop_ = {.on = on != 0,
           .x = std::clamp(x, 0, info().size[0].width - info().size[1].width) & ~1,
           .y = std::clamp(y, 0, info().size[0].height - info().size[1].height) & ~1};
  return S_OK;
}

HRESULT CUsb2Sensor1M9::get_RoiMode(int* on, int* x, int* y) {
  platform::Lock guard(crop_lock_);
  if (on) *on = crop_.on;
  if (x) *x = crop_.x;
  if (y) *y = crop_.y;
  return S_OK;
}
