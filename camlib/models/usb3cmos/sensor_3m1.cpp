// The sensor of 2048 x 1534 pixels.
#include "camlib/models/usb3cmos/sensors.h"

namespace {
constexpr DirectCmosSensor kSensor{.exposure = 0x3012, .line = 0x300C};
}

CUsb3Sensor3M1::CUsb3Sensor3M1(const MemberInfo& info, const CameraOpen& how) : CUsb3CmosGroup(info, how, kSensor) {}

bool CUsb3Sensor3M1::InitSensor() {
  // The order and the pauses matter: kRun is written in stages around the other registers, and the
  // clock registers come last. The multiplier 147 is that of level 2, the initial speed in
  // kRecord.
  LoadRegisterTable({{kRun, 0x00D8},   {kPause, 100},    {0x3021, 0x0100}, {kPause, 30},     {kRun, 0x10D8},
                     {0x30B0, 0},      {0x3064, 0x1902}, {0x31AC, 0x0C0C}, {0x3082, 0x0009}, {0x30BA, 0x06EC},
                     {0x3064, 0x1802}, {0x31AE, 0x0301}, {kRun, 0x10D0},   {kPause, 100},    {0x301E, 0},
                     {0x302A, 6},      {0x302E, 10},     {0x3030, 147},    {0x302C, 1},      {kPause, 100}});
  return true;
}

void CUsb3Sensor3M1::ProgramMode() {
  WriteMode();
  WriteLineLength(line_length());
}

int CUsb3Sensor3M1::line_length() const {
  // At USB3 both modes share one line length. At USB2 the full picture needs twice the clocks of
  // the half one.
  return usb3() ? 1150 : mode() == 0 ? 3000 : 1500;
}

void CUsb3Sensor3M1::WriteMode() {
  // Last positions are inclusive. Mode 0 reads columns 134 to 2181, which is 2048. Mode 1 reads
  // two of every four: (2179 - 134 + 3) / 2 = 1024 columns and (1543 - 6 + 3) / 2 = 770 rows.
  constexpr struct {
    int increment, last_column, last_row, frame;
  } kModes[] = {{1, 2181, 1539, 1560}, {3, 2179, 1543, 800}};
  const auto& m = kModes[mode()];
  LoadRegisterTable({{0x30A2, m.increment},
                     {0x30A6, m.increment},
                     {0x3004, 134},
                     {0x3008, m.last_column},
                     {0x3002, 6},
                     {0x3006, m.last_row},
                     {kFrameLength, m.frame},
                     {kReadMode, 0},
                     {kRun, 0x10DE},
                     {kPause, 10}});
}

void CUsb3Sensor3M1::WriteLineTiming(uint16_t level) {
  // The clock is a third of the multiplier, as in 147 / 3 = 49. The three rows match max_speed =
  // 2.
  constexpr struct { int multiplier, clocks; } kLevels[] = {{120, 40}, {135, 45}, {147, 49}};
  const auto& l = kLevels[level];
  // Bit 0x0004 of kRun is off while the multiplier changes and comes back after the pause.
  LoadRegisterTable({{kRun, 0x10D8}, {kPause, 100}, {0x3030, l.multiplier}, {kPause, 100}, {kRun, 0x10DC}});
  megahertz_ = l.clocks;
}

void CUsb3Sensor3M1::ReinitMode(bool still) {
  WriteLineLength(line_length());
  SwitchTiming(still, 5);
  // The mode is written last, because it ends with the value 0x10DE for kRun.
  WriteMode();
  Pause(20);
}

void CUsb3Sensor3M1::Standby() {
  LoadRegisterTable({{kRun, 0x10C8}, {kPause, 20}});
}
