// The sensor of 4000 x 3000 pixels. It can also send a picture of 2048 x 1080 pixels that are twice as wide and high.
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3sony/sensors.h"
#include "platform/math.h"

namespace {

constexpr FpgaSensor kSensor{.shutter = 0x0B, .shutter_bytes = 2, .gain = 0x09, .gain_code = gain_reciprocal_a};

constexpr Reg kModes[2][10] = {
    {{0x12, 0},
     {0x03, 0x00},
     {0x04, 0x00},
     {0x05, 0x07},
     {0xB6, 0x47},
     {0x45, 0},
     {0x352, 0x3C},
     {0x353, 0},
     {0x356, 0x3B},
     {0x357, 0}},
    {{0x12, 0},
     {0x03, 0x33},
     {0x04, 0x89},
     {0x05, 0x4D},
     {0xB6, 0x67},
     {0x45, 0},
     {0x352, 0x3C},
     {0x353, 0},
     {0x356, 0x3B},
     {0x357, 0}},
};
constexpr Reg kSetUp[] = {{0x4D, 0x10}, {0x54, 0x04}, {0x57, 0x24}};
constexpr Reg kSetUp2[] = {{0x06, 0x00}, {0x07, 0x00}, {0x1A, 0x00}, {0x26, 0x74}};

FrameRule frame_rule(int mode, uint32_t longest) {
  const uint32_t base = mode == 0 ? 3120 : 2275;
  return {.base = base, .short_below = base - 10, .margin = 10, .long_shutter = 10, .longest = longest};
}

}  // namespace

// ---- Cameras of the model Usb3SonyCmos12M0

CUsb3Sony12M0::CUsb3Sony12M0(const MemberInfo& info, const CameraOpen& how, const SonyMember& member)
    : CUsb3SonyGroup(info, how, Relay, kSensor, member) {}

bool CUsb3Sony12M0::InitSensor() {
  LoadRegisterTable(kModes[mode()]);
  LoadRegisterTable(kSetUp);
  Pause(5);
  LoadRegisterTable(kSetUp2);
  Pause(5);
  WriteSonyMode(static_cast<uint16_t>(mode()));
  RewriteTiming();
  WriteBitDepth();
  Run();
  return true;
}

void CUsb3Sony12M0::StopSensor() {
  bFX2WriteFPGAV2(0x0A00, 0);
  LoadRegisterTable({{0x00, 3}});
  Close();
}

void CUsb3Sony12M0::Run() {
  bFX2WriteFPGAV2(0x0A00, 1);
  LoadRegisterTable({{0x00, 6}, {kPause, 3}, {0x00, 4}, {kPause, 20}, {0x01, 0x11}});
}

void CUsb3Sony12M0::SwitchResolution(uint32_t index, bool entering_still) {
  if (!switch_mode(index)) return;
  WriteBitDepth();
  LoadRegisterTable(kModes[mode()]);
  LoadRegisterTable(kSetUp);
  LoadRegisterTable(kSetUp2);
  WriteSonyMode(static_cast<uint16_t>(mode()));
  SwitchTiming(entering_still, speed());
  Run();
}

FrameTiming CUsb3Sony12M0::Expose(uint32_t time) const {
  return frame_timing(exposure_lines(time, 36 / 1.5, line()), frame_rule(mode(), 0x1FFFF));
}

// ---- Cameras of the model Usb3SonyIspCmos12M0

CUsb3SonyIsp12M0::CUsb3SonyIsp12M0(const MemberInfo& info, const CameraOpen& how, const SonyMember& member)
    : CUsb3SonyGroup(info, how, Relay, kSensor, member) {}

bool CUsb3SonyIsp12M0::InitSensor() {
  Pause(50);
  ProgramMode();
  LoadRegisterTable(kModes[mode()]);
  LoadRegisterTable(kSetUp);
  LoadRegisterTable(kSetUp2);
  LoadRegisterTable({{kPause, 5}, {0x1A, 1}, {0x00, 6}, {kPause, 10}, {0x00, 4}, {kPause, 30}, {0x01, 0x11}});
  OpenGate(10);
  StartIsp(4, 4);
  return true;
}

void CUsb3SonyIsp12M0::StopSensor() {
  CloseGate(10);
  LoadRegisterTable({{0x00, 3}});
  Close();
}

void CUsb3SonyIsp12M0::ProgramMode() {
  if (mode() == 0)
    WriteFpgaWindow(400, 3000, 13, 22);
  else
    WriteFpgaWindow(512, 1080, 15, 10);
  WriteSonyMode(static_cast<uint16_t>(mode()));
  RewriteTiming();
  Pause(10);
  WriteBitDepth();
}

void CUsb3SonyIsp12M0::SwitchResolution(uint32_t index, bool) {
  if (!switch_mode(index)) return;
  CloseGate(10);
  ProgramMode();
  LoadRegisterTable(std::span(kModes[mode()]).subspan(1, 4));
  OpenGate(10);
  Pause(100);
}

FrameTiming CUsb3SonyIsp12M0::Expose(uint32_t time) const {
  const int lines = mul_div(static_cast<int>(time), 42, line());
  return frame_timing(static_cast<uint32_t>(std::max(lines, 1)), frame_rule(mode(), 0xFFFFFFFF));
}
