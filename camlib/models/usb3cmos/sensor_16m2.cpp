/*
 * Programs a sensor and its FPGA over two separate paths: bFX3WritePanasSPI reaches the sensor,
 * bFX2WriteFPGAV2 the FPGA. InitSensor loads the sensor table for mode 0, then the one for the
 * current mode, sets the FPGA's mode and the timing, and sets kGate to 1 last. SwitchResolution
 * repeats the mode part with kGate at 0 in the meantime. For exposure, Expose derives frame and
 * shutter from the base frame length of the mode, and SetExposureTime writes the result to the
 * sensor and the frame length.
 */
#include "camlib/models/usb3cmos/sensor_16m2.h"

#include <algorithm>

#include "camlib/models/gain_codes.h"
#include "platform/math.h"

namespace {

enum FpgaRegister : uint16_t { kDepth = 0x0200, kGate = 0x0A00, kReadout = 0x1200, kBinning = 0x2000 };

constexpr SonySpeed kSpeeds[] = {
    {{{both(7440), both(2376), both(2936)}}, {{doubled(24860), doubled(5900), doubled(4400)}}},
    {{{both(3720), both(1900), both(2200)}}, {{doubled(12430), doubled(3950), doubled(3600)}}},
    {{{both(2480), both(1548), both(1638)}}, {{doubled(7440), doubled(2970), doubled(2930)}}},
};
constexpr SonyMember kMember{.identity = 0x1200, .speeds = kSpeeds};
constexpr FpgaSensor kSensor{.shutter = 0x64, .gain = 0x61, .gain_code = gain_16m2};

}  // namespace

CUsb3Sensor16M2::CUsb3Sensor16M2(const MemberInfo& info, const CameraOpen& how)
    : CUsb3SonyGroup(info, how, Relay, kSensor, kMember) {}

void CUsb3Sensor16M2::WriteSensorMode(int mode) {
  // Only registers 0x04 and 0x06 depend on the mode, and only on whether it is 0. Modes 1 and 2
  // load the same table and differ in what WriteFpgaMode sends.
  const Reg table[] = {{0x08, 0x4299},
                       {0x0F, 0x7FFF},
                       {0x01, 0x0030},
                       {0x02, 0x0003},
                       {0x03, 0x07E9},
                       {0x00, 0x0003},
                       {0x04, mode == 0 ? 0x0087 : 0x0083},
                       {0x06, mode == 0 ? 0x1104 : 0x11DC},
                       {0x09, 0x02C0},
                       {0x05, 0x0001},
                       {0x07, 0x7FFF},
                       {0x0A, 0},
                       {0x0B, 0x0100},
                       {0x0C, 0},
                       {0x0D, 0x2090},
                       {0x0E, 0x0103},
                       {0x10, 0},
                       {0x11, 0}};
  for (const auto& [number, value] : table)
    bFX3WritePanasSPI(static_cast<uint16_t>(number), static_cast<uint16_t>(value));
  Pause(5);
  // Registers 0x00 and 0x08 were also in the table. They get their final values only after the
  // pause, so these writes cannot be merged into it.
  bFX3WritePanasSPI(0x00, 0x0053);
  bFX3WritePanasSPI(0x08, 0x0298);
  Pause(5);
}

void CUsb3Sensor16M2::WriteFpgaMode() {
  bFX2WriteFPGAV2(kBinning, static_cast<uint16_t>(mode()));
  // Modes 0, 1 and 2 give 2, 3 and 4. InitSensor also writes the value 1, which no mode uses.
  bFX2WriteFPGAV2(kReadout, static_cast<uint16_t>(mode() + 2));
  Pause(10);
}

bool CUsb3Sensor16M2::InitSensor() {
  const auto write = [&](uint16_t reg, uint16_t value) {
    bFX2WriteFPGAV2(reg, value);
    Pause(20);
  };
  WriteSensorMode(0);
  write(kReadout, 1);
  bFX2WriteFPGAV2(kBinning, 0);
  write(kReadout, 2);
  bFX2WriteFPGAV2(kDepth, IsHighBitDepth());
  write(kGate, 1);
  write(kGate, 0);
  WriteSensorMode(mode());
  bFX3WritePanasSPI(0x3B, 0);
  WriteFpgaMode();
  RewriteTiming();
  bFX2WriteFPGAV2(kGate, 1);
  return true;
}

void CUsb3Sensor16M2::StopSensor() {
  bFX2WriteFPGAV2(kGate, 0);
  bFX3WritePanasSPI(0x00, 0);
  Close();
}

FrameTiming CUsb3Sensor16M2::Expose(uint32_t time) const {
  constexpr uint32_t kFrame[] = {3620, 2275, 1226};
  const uint32_t frame = kFrame[mode()];
  // In mode 2 the base is 1226 lines and short_below is 1216, ten lines less, the same distance as
  // the margin.
  return frame_timing(exposure_lines(time, 53.539, line()),
                      {.base = frame, .short_below = frame - 10, .margin = 10, .long_shutter = 10, .longest = 0x1FFFF});
}

void CUsb3Sensor16M2::SetExposureTime(uint32_t time) {
  const FrameTiming t = MakeFrame(time);
  bFX3WritePanasSPI(0x63, 0);
  bFX3WritePanasSPI(0x64, t.shutter & 0x1FFF);
  WriteFrameLength(t.frame);
}

void CUsb3Sensor16M2::SetGain(uint16_t percent) {
  bFX3WritePanasSPI(0x61, 0x6000 | gain_16m2(percent));
}

// Binned pixels are brighter. So a still gets another exposure than the live picture if the two are binned differently.
void CUsb3Sensor16M2::SwitchResolution(uint32_t index, bool entering_still) {
  constexpr int kLight[] = {1, 2, 9};
  // switch_mode changes what mode() returns, so the old mode must be read first. It is needed
  // below to compare the brightness of both modes.
  const int before = mode();
  // If the mode stays the same, the gate is not touched and the picture goes on undisturbed.
  if (!switch_mode(index)) return;
  bFX2WriteFPGAV2(kGate, 0);
  WriteSensorMode(mode());
  WriteFpgaMode();
  // Going from mode 0 to mode 2 passes the light factors 1 and 9.
  SwitchTiming(entering_still, speed(), kLight[before], kLight[mode()]);
  bFX2WriteFPGAV2(kGate, 1);
  Pause(100);
}
