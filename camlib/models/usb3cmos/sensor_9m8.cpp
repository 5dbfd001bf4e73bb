// The sensors of 3328 x 2548 and 3584 x 2746 pixels.
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3cmos/sensors.h"

namespace {
constexpr DirectCmosSensor kSensor = large_sensor(calc_analog_gain_code, 1.15, 1.58, false);
constexpr int kLostClocks = 1010;
}  // namespace

// Only a reference to the program is kept, so it must outlive the camera object, as the static
// k8M5 and k9M8 do.
CUsb3Sensor9M8::CUsb3Sensor9M8(const MemberInfo& info, const CameraOpen& how, const Program& program)
    : CUsb3CmosGroup(info, how, kSensor, kLostClocks), program_(program) {}

bool CUsb3Sensor9M8::InitSensor() {
  // The clock registers are written between kHold 0x0100 and 0. The multiplier 64 equals 40 + 8 *
  // 3, that of level 3, the initial speed in both records.
  LoadRegisterTable({{kReset, 0x0100}, {kPause, 30},     {kStream, 0},     {kHold, 0x0100},  {0x0300, 4},
                     {0x0302, 1},      {0x0308, 8},      {0x030A, 1},      {0x0304, 4},      {kMultiplier, 64},
                     {kHold, 0},       {0x316C, 0x0429}, {0x3174, 0x8000}, {0x3E40, 0xDC05}, {0x3E42, 0x6E22},
                     {0x3E44, 0xDC22}, {0x3E46, 0xFF00}, {0x3ED4, 0xF998}, {0x3ED6, 0x9789}, {0x3EDE, 0xE424},
                     {0x3EE0, 0xA43F}, {0x3EE2, 0xA4B7}, {0x3EEC, 0x1C21}, {0x31AE, 0x0301}, {kRun, 0x0010},
                     {0x3064, 0x0805}, {0x301E, 0x00A8}});
  WriteMode();
  WriteLineLength(line_length());
  // The sensor is started only after mode and line length are in place.
  Write(kRun, 0x50DC);
  return true;
}

void CUsb3Sensor9M8::WriteMode() {
  const uint32_t index = static_cast<uint32_t>(mode());
  // At USB2 the 3328 x 2548 sensor sends 2550 rows, two more than the picture. Area and output
  // size both use this height and must agree.
  const RawRect sent{0, 0, size().width, size().height + MoreRows(index)};
  Hold hold(*this);
  WriteArea(sent, {72, 8});
  WriteOutputSize(sent.width(), sent.height());
  LoadRegisterTable({{kReadMode, 65 * increment() + (binning() ? 0x0600 : 0x0200)},
                     {kFrameLength, program_[index].frame},
                     {0x3170, 0x0071}});
}

int CUsb3Sensor9M8::line_length() const {
  // k8M5 fills only two of its three entries, in line with the two sizes of its record.
  const Mode& m = program_[static_cast<size_t>(mode())];
  // USB2 has one length for skipping and binning. In mode 1 of k9M8 the choices are 4200 at USB2,
  // 3400 with binning and 2040 with skipping.
  return !usb3() ? m.usb2 : binning() ? m.usb3_binning : m.usb3_skipping;
}

void CUsb3Sensor9M8::WriteLineTiming(uint16_t level) {
  // The stream is off while the multiplier changes. Eight steps of the multiplier make 10 MHz, so
  // level 3 gives 64 and 80 MHz.
  LoadRegisterTable({{kStream, 0}, {kMultiplier, 40 + 8 * level}, {kPause, 20}, {kStream, 0x0100}, {kPause, 30}});
  megahertz_ = 50 + 10 * level;
}

void CUsb3Sensor9M8::ReinitMode(bool still) {
  WriteLineLength(line_length());
  SwitchTiming(still);
  WriteMode();
  LoadRegisterTable({{kPause, 30}, {kRun, 0x10DE}});
}

void CUsb3Sensor9M8::RewriteMode() {
  Write(kStream, 0);
  WriteMode();
  WriteLineLength(line_length());
  LoadRegisterTable({{kHold, 0}, {kStream, 0x0100}});
  // The exposure counts in lines, so it must be applied again after the line length has changed.
  ApplyExposureTime();
}

void CUsb3Sensor9M8::Standby() {
  LoadRegisterTable({{kReset, 0x0100}, {kPause, 50}});
}
