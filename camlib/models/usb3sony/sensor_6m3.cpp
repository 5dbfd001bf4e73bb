// The sensor of 3072 x 2048 pixels, which can also send half this size. In plain models the sensor determines how long
// lines and frames are; in the model with an image processor the FPGA does.
#include <algorithm>

#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3sony/sensors.h"

namespace {

constexpr FpgaSensor kSensor{.hold = 0x3007,
                             .shutter = 0x3034,
                             .gain = 0x301F,
                             .gain_code = gain_offset_db,
                             .line = 0x302F,
                             .frame = 0x302C,
                             .frame_order = FpgaSensor::BeforeShutter};
constexpr FpgaSensor kSensorIsp{.hold = 0x3007,
                                .shutter = 0x3034,
                                .gain = 0x301F,
                                .gain_code = gain_offset_db,
                                .frame_order = FpgaSensor::BehindHold};

constexpr Reg kStandby[] = {{0x3009, 1}, {kPause, 20}};
constexpr Reg kBase[] = {{0x3011, 0x00}, {0x301B, 0x00}, {0x3037, 0x08}, {kPause, 5}};
constexpr Reg kSetUp[] = {{0x310C, 0x01}, {0x33BE, 0x21}, {0x33BF, 0x21}, {kPause, 5}};

}  // namespace

// ---- Usb3SonyCmos6M3, Usb3SonyCmos6M3Mono

CUsb3Sony6M3::CUsb3Sony6M3(const MemberInfo& info, const CameraOpen& how, const SonyMember& member)
    : CUsb3SonyGroup(info, how, I2C, kSensor, member) {}

bool CUsb3Sony6M3::InitSensor() {
  RestartSensor();
  Pause(30);
  if (!WaitForSensor({{0x3037, 0x07}})) return false;
  Standby();
  LoadRegisterTable(kSetUp);
  Hold(true);
  ProgramMode();
  RewriteTiming();
  Hold(false);
  Run();
  return true;
}

void CUsb3Sony6M3::StopSensor() {
  Standby();
  Close();
}

void CUsb3Sony6M3::Standby() {
  LoadRegisterTable(kStandby);
  LoadRegisterTable(kBase);
}

void CUsb3Sony6M3::ProgramMode() {
  const bool half = mode() != 0;
  WriteSonyMode(half);
  WriteFrameLength(half ? 2520 : 2145);
  WriteBitDepth();
  LoadRegisterTable({{0x3004, 1},
                     {0x300D, half ? 5 : 2},
                     {0x3059, 0x12},
                     {0x300E, half ? 0x23 : 0},
                     {0x300F, 2},
                     {0x3010, half},
                     {0x3066, 6},
                     {0x3101, half ? 0x31 : 0x30},
                     {0x305C, 0x30},
                     {0x305B, 0x30},
                     {0x301B, 0x1E},
                     {0x3015, 0},
                     {0x3016, 0}});
}

void CUsb3Sony6M3::Run() {
  LoadRegisterTable({{0x305E, 0x0A}, {0x3000, 6}, {kPause, 3}, {0x3000, 0}, {kPause, 25}, {0x3008, 0}});
}

void CUsb3Sony6M3::SwitchResolution(uint32_t index, bool entering_still) {
  if (!switch_mode(index)) return;
  Hold(true);
  ProgramMode();
  Hold(false);
  SwitchTiming(entering_still, 0);
  Run();
}

FrameTiming CUsb3Sony6M3::Expose(uint32_t time) const {
  const uint32_t base = mode() == 0 ? 2145 : 2520;
  const uint32_t together = mode() == 0 ? 1 : 2;  // number of lines that are read together
  const uint32_t lines = static_cast<uint32_t>(time * 31.2 / (line() * 8.0 * together / 14)) * together;
  return frame_timing(std::max(lines, 1u),
                      {.base = base, .short_below = base - 7, .margin = 8, .long_shutter = 8, .longest = 0x1FFFF});
}

// ---- Cameras of the model Usb3SonyIspCmos6M3

CUsb3SonyIsp6M3::CUsb3SonyIsp6M3(const MemberInfo& info, const CameraOpen& how, const SonyMember& member)
    : CUsb3SonyGroup(info, how, I2C, kSensorIsp, member) {}

bool CUsb3SonyIsp6M3::InitSensor() {
  Pause(30);
  ReinitMode();
  Run();
  StartIsp(bayer(), debayer());
  return true;
}

void CUsb3SonyIsp6M3::StopSensor() {
  CloseGate();
  LoadRegisterTable(kStandby);
  Close();
}

void CUsb3SonyIsp6M3::ReinitMode() {
  const bool half = mode() != 0;
  LoadRegisterTable(kStandby);
  LoadRegisterTable(kBase);
  LoadRegisterTable(kSetUp);
  WriteBitDepth();
  Hold(true);
  LoadRegisterTable({{0x3004, 1}, {0x3059, 0x12}, {0x3066, 6}, {0x301B, 0x1E}, {0x3015, 0}, {0x3016, 0}});
  WriteSonyMode(half);
  LoadRegisterTable({{0x300D, half ? 5 : 2}, {0x300E, half ? 0x23 : 0}, {0x3010, half}, {0x3101, 0x30}, {0x300F, 1}});
  WriteRoi({});
}

void CUsb3SonyIsp6M3::Run() {
  Hold(false);
  LoadRegisterTable({{0x3000, 6}, {kPause, 3}, {0x3000, 0}, {kPause, 25}});
  OpenGate();
}

void CUsb3SonyIsp6M3::SwitchResolution(uint32_t index, bool) {
  if (!switch_mode(index)) return;
  IspSetBayer(bayer());
  IspSetDebayer(debayer());
  ReinitMode();
  ApplyGain();
  Run();
}

void CUsb3SonyIsp6M3::WriteWindow(const RawRect& r) {
  if (mode() == 0) {
    height_ = r.height();
    // Older boards read the full picture upwards.
    const bool upwards = r.height() == info().size[0].height && board_version() <= 49;
    LoadRegisterTable({{0x31A5, 1}, {0x31A4, 1}});
    WriteSensorBytes(0x319C, static_cast<uint32_t>(r.left), 2);
    WriteSensorBytes(0x31A0, static_cast<uint32_t>(upwards ? r.top + 8 : 4088 - r.top), 2);
    WriteSensorBytes(0x319E, static_cast<uint32_t>(r.width() + 16), 2);
    WriteSensorBytes(0x31A2, static_cast<uint32_t>(r.height() + 16), 2);
    WriteFpgaWindow(r.width() / 8, r.height(), 2, 24);
  } else {
    WriteFpgaWindow(r.width() / 8, r.height(), (r.left + 8) / 8, r.top + 20);
  }
  RewriteTiming();
}

FrameTiming CUsb3SonyIsp6M3::Expose(uint32_t time) const {
  const auto base = static_cast<uint32_t>(mode() == 0 ? height_ + 80 : 2200);
  return frame_timing(exposure_lines(time, 30.857, line()),
                      {.base = base, .short_below = base - 7, .margin = 8, .long_shutter = 8});
}
