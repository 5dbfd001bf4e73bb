// The sensor of 2592 x 1944 pixels.
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb2cmos/sensors.h"
#include "camlib/models/usb2cmos/shared_registers.h"

namespace {

enum Register : uint16_t { kExposureHigh = 8, kPll = 16, kPllMultiplier = 17, kPllDivider = 18 };
constexpr int kBypassed = 0x51, kInUse = 0x53;  // values of kPll
constexpr int kRegionBlank = 468;

constexpr DirectCmosSensor kSensor{
    .exposure = kExposure,
    .exposure_high = kExposureHigh,
    .gain = kGain,
    .next_gain = 1,
    .gain_code = gain_5m0,
    .second = 1.41,
    .third = 1.42,
    .gain_base = 256,
};

}  // namespace

constinit const CUsb2Sensor5M0::Program CUsb2Sensor5M0::kSlow{.level = {{24, {24, 28, 28}},
                                                                        {24, {28, 30, 30}},
                                                                        {12, {16, 20, 22}},
                                                                        {12, {18, 22, 24}},
                                                                        {12, {21, 24, 26}},
                                                                        {12, {24, 28, 30}},
                                                                        {8, {20, 28, 30}}},
                                                              .blank = {{468, 468}, {640, 1860}, {500, 1680}}};

CUsb2Sensor5M0::CUsb2Sensor5M0(const MemberInfo& info, const CameraOpen& how, const Program& program)
    : CDirectCmosGroup(info, how, kSensor), program_(program) {}

bool CUsb2Sensor5M0::InitSensor() {
  LoadRegisterTable({{kReset, 1},
                     {kPause, 30},
                     {kReset, 0},
                     {kPause, 30},
                     {kPll, kBypassed},
                     {kPllMultiplier, 0x1001},
                     {kPllDivider, 3},
                     {kPause, 30},
                     {kPll, kInUse},
                     {kPause, 10},
                     {73, 0}});
  WriteWindow({}, 0);
  RewriteTiming();
  return true;
}

void CUsb2Sensor5M0::StopSensor() {
  LoadRegisterTable({{kReset, 1}, {kPause, 10}, {kReset, 0}});
  Close();
}

// Writes the window. full_blank is the horizontal blanking time for the full size; if it is 0, program_.blank gives
// that time.
void CUsb2Sensor5M0::WriteWindow(const RawRect& region, int full_blank) {
  const RawRect r = window(region);
  const int step = 1 << mode();
  LoadRegisterTable({{kFirstRow, r.top * step + (mode() ? 66 : 54)},
                     {kFirstColumn, r.left * step + (mode() ? 32 : 16)},
                     {kRows, r.height() * step - 1},
                     {kColumns, r.width() * step - 1}});
  WriteReduction(r.width(), full_blank);
  if (program_.vertical_blank) Write(kVerticalBlank, program_.vertical_blank);
}

// Writes how pixels are binned or skipped, and the blanking time of a line. width is the width of the window. If
// full_blank isn't 0, it is the blanking time for the full size, in place of the one in program_.blank.
void CUsb2Sensor5M0::WriteReduction(int width, int full_blank) {
  const int skipped = (1 << mode()) - 1, reduction = binning() ? skipped * 0x11 : skipped;
  const auto& blanks = program_.blank[mode()];
  const int blank = binning() ? blanks.binning : blanks.skipping;
  LoadRegisterTable({{kRowReduction, reduction},
                     {kColumnReduction, reduction},
                     {kHorizontalBlank, mode() == 0 && full_blank ? full_blank : blank}});
  KeepLine(width + 2 * blank);
}

void CUsb2Sensor5M0::RewriteMode() {
  WriteReduction(window(sensor_window()).width(), 0);
  ApplyExposureTime();
}

void CUsb2Sensor5M0::WriteRoi(const RawRect& region) {
  WriteWindow(region, kRegionBlank);
  ApplyExposureTime();
}

void CUsb2Sensor5M0::WriteLineTiming(uint16_t level) {
  const auto& [divider, multipliers] = program_.level[level];
  const int multiplier = multipliers[mode()];
  LoadRegisterTable({{kPll, kBypassed},
                     {kPllMultiplier, multiplier << 8 | 1},
                     {kPllDivider, divider - 1},
                     {kPause, 30},
                     {kPll, kInUse}});
  megahertz_ = 24 * multiplier / (2 * divider);
}

void CUsb2Sensor5M0::ReinitMode(bool still) {
  WriteWindow({}, 0);
  SwitchTiming(still);
  Write(kRestart, 1);
}
