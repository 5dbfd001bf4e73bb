// The sensor of 640 x 480 pixels.
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb2cmos/sensors.h"

namespace {

enum Register : uint16_t { kExposure = 9, kSlowness = 10, kReset = 13, kReadMode = 32, kGain = 43 };

constexpr DirectCmosSensor kSensor{
    .exposure = kExposure,
    .gain = kGain,
    .next_gain = 1,
    .gain_code = gain_0m3,
    .second = 1.46,
    .third = 1.31,
};
// Length of a line in clocks: a row for each mode, with a value for each speed level.
constexpr int kLine[2][3] = {{3536, 2652, 1768}, {2256, 1692, 1128}};

}  // namespace

CUsb2Sensor0M3::CUsb2Sensor0M3(const MemberInfo& info, const CameraOpen& how) : CDirectCmosGroup(info, how, kSensor) {
  megahertz_ = 24;
}

bool CUsb2Sensor0M3::InitSensor() {
  if (!WaitForSensor(0, 0x8243, 0xFFFF, 1, 0)) return false;
  LoadRegisterTable({{kReset, 1}, {kPause, 100}, {kReset, 0}, {kPause, 100}, {7, 0x3002}});
  for (int i = 0; i < 2; i++) Write(kReadMode, mode() ? 0x1018 : 0x1000);
  RewriteTiming();
  WriteControl(3);
  return true;
}

void CUsb2Sensor0M3::StopSensor() {
  Write(kReset, 1);
  Close();
}

void CUsb2Sensor0M3::WriteLineTiming(uint16_t level) {
  Write(kSlowness, 2 - level);
  KeepLine(kLine[mode()][level]);
}

int CUsb2Sensor0M3::GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool) {
  return ReadFrame(slot, index, stop, {.rows_per_packet = static_cast<uint16_t>(index == 0 ? 96 : 64)});
}
