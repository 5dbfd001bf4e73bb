// The sensor of 2560 x 1922 pixels.
#include "camlib/models/exposure.h"
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3cmos/sensors.h"

namespace {

constexpr DirectCmosSensor kSensor{.exposure = 0x09,
                                   .exposure_high = 0x08,
                                   .gain = 0x2B,
                                   .next_gain = 1,
                                   .gain_code = gain_5m0,
                                   .second = 1.41,
                                   .third = 1.42,
                                   .gain_base = 0x100};
enum Register : uint16_t {
  kRows = 0x03,  // kRows and kColumns hold the number of rows and columns less one
  kColumns = 0x04,
  kHorizontalBlank = 0x05,
  kVerticalBlank = 0x06,
  kRestart = 0x0B,
  kResetAll = 0x0D,
  kClock = 0x10,
  kRowReduction = 0x22,
  kColumnReduction = 0x23,
};

}  // namespace

CUsb3Sensor4M9::CUsb3Sensor4M9(const MemberInfo& info, const CameraOpen& how) : CUsb3CmosGroup(info, how, kSensor) {
  megahertz_ = 96;
}

bool CUsb3Sensor4M9::InitSensor() {
  // The reset is a pulse, 1 and then 0, with a pause after each. The clock registers 0x11 and 0x12
  // are set while kClock is 0x0051; 0x0053 follows after a pause.
  LoadRegisterTable({{kResetAll, 1},
                     {kPause, 30},
                     {kResetAll, 0},
                     {kPause, 30},
                     {kClock, 0x0051},
                     {0x11, 0x4001},
                     {0x12, 0x0007},
                     {kPause, 30},
                     {kClock, 0x0053},
                     {kPause, 10},
                     {0x49, 0}});
  if (!has_second_id()) Write(0x0A, 0x8000);
  Write(0x20, 0x4040);
  return true;
}

int CUsb3Sensor4M9::blank() const {
  // Blanking time of a line: a row for each mode, with the values for skipping and for binning.
  constexpr int kUsb3[3][2] = {{450, 450}, {620, 960}, {600, 1600}};
  constexpr int kUsb2[3][2] = {{2000, 2000}, {1000, 1000}, {700, 1600}};
  const auto& blanks = usb3() ? kUsb3 : kUsb2;
  // The bool serves as the column index: in mode 2 at USB3, skipping takes 600 and binning 1600.
  return blanks[mode()][binning()];
}

void CUsb3Sensor4M9::ProgramMode() {
  // Mode 2 gives skipped = 3, so the registers get 0x03 for skipping and 0x33 for binning. Mode 0
  // gives 0 in both cases.
  const int skipped = (1 << mode()) - 1, reduction = binning() ? skipped << 4 | skipped : skipped;
  // The sensor area stays at full size and the reduction makes the picture smaller. The smaller
  // modes read 1920 rows, not 1922, so that they divide evenly into 960 and 480.
  LoadRegisterTable({{kColumns, 2559},
                     {kRows, mode() == 0 ? 1921 : 1919},
                     {kRowReduction, reduction},
                     {kColumnReduction, reduction},
                     {kHorizontalBlank, blank()},
                     {kVerticalBlank, 34}});
}

void CUsb3Sensor4M9::WriteLineTiming(uint16_t level) {
  // The multiplier goes into the high byte. Level 6 gives 64 << 8 | 1 = 0x4001 and 96 MHz, the
  // same values that InitSensor and the constructor use.
  constexpr int kMultiplier[] = {54, 56, 56, 58, 60, 62, 64};
  LoadRegisterTable(
      {{kClock, 0x0051}, {0x11, kMultiplier[level] << 8 | 1}, {0x12, 0x0007}, {kPause, 30}, {kClock, 0x0053}});
  megahertz_ = 78 + 3 * level;
}

uint32_t CUsb3Sensor4M9::ExposedLines(double time) const {
  // A line is the picture width plus twice the blanking time. At full size and USB3 this is 2560 +
  // 900 = 3460 clocks, about 36 microseconds at 96 MHz.
  return exposure_lines(time, megahertz_, size().width + 2 * blank());
}

void CUsb3Sensor4M9::ReinitMode(bool still) {
  SwitchTiming(still);
  ProgramMode();
  // The restart comes last, after all registers of the new mode.
  Write(kRestart, 1);
}

void CUsb3Sensor4M9::RewriteMode() {
  ProgramMode();
  // Width and blanking both change with the mode, so ExposedLines now gives another number of
  // lines for the same time.
  ApplyExposureTime();
}

void CUsb3Sensor4M9::Standby() {
  LoadRegisterTable({{kResetAll, 1}, {kPause, 30}, {kResetAll, 0}});
}
