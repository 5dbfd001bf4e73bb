#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3sony/sensors.h"

namespace {

constexpr FpgaSensor kSensor{.hold = 0x3001,
                             .shutter = 0x3020,
                             .gain = 0x3014,
                             .gain_code = gain_tenth_db,
                             .frame_order = FpgaSensor::BehindHold};

// The registers that are set at the start. All other registers keep the sensor's own values.
constexpr Reg kSetUp[] = {{0x300F, 0x00}, {0x3012, 0x2C}, {0x3013, 0x01},
                          {0x3016, 0x09}, {0x301D, 0xC2}, {0x3070, 0x02}};

}  // namespace

CUsb3Sony1M2::CUsb3Sony1M2(const MemberInfo& info, const CameraOpen& how, const SonyMember& member)
    : CUsb3SonyGroup(info, how, I2C, kSensor, member) {}

bool CUsb3Sony1M2::InitSensor() {
  if (!WaitForSensor({{0x3054, 0x67}})) return false;
  LoadRegisterTable({{0x3003, 1}, {kPause, 20}});
  LoadRegisterTable(kSetUp);
  Pause(10);
  WriteBitDepth();
  LoadRegisterTable({{0x3044, 0xE1}, {0x3054, 0x67}, {0x300A, 0}, {0x300B, 0}});
  if (mode() == 0)
    LoadRegisterTable({{0x3005, 1}, {0x3006, 0}, {0x3007, 0x40}, {0x3009, 0x11}});
  else
    WriteSkipMode(true);
  bFX2WriteSonyMode(0);
  WriteFrameLength(1000);
  WriteRoi({});
  LoadRegisterTable({{kPause, 30}, {0x3000, 0}, {kPause, 30}});
  SendExposure(200);
  OpenGate();
  Pause(300);
  CloseGate();
  Pause(30);
  OpenGate();
  return true;
}

void CUsb3Sony1M2::StopSensor() {
  CloseGate();
  LoadRegisterTable({{0x3003, 1}, {kPause, 20}});
  Close();
}

void CUsb3Sony1M2::WriteSkipMode(bool starting) {
  LoadRegisterTable({{0x3005, skip()}, {0x3006, skip() ? 0x33 : 0x22}});
  if (starting) LoadRegisterTable({{0x3007, 0}});
  LoadRegisterTable({{0x3009, skip() ? 0x10 : 0x11}});
}

void CUsb3Sony1M2::RewriteMode() {
  WriteControl(0);
  CloseGate();
  WriteSkipMode(false);
  RewriteTiming();
  OpenGate();
  WriteControl(3);
}

void CUsb3Sony1M2::WriteWindow(const RawRect& r) {
  width_ = r.width();
  height_ = r.height();
  if (mode() == 0) {
    WriteSensorBytes(0x3038, static_cast<uint32_t>(r.top), 2);
    WriteSensorBytes(0x303A, static_cast<uint32_t>(r.height() + 16), 2);
    WriteSensorBytes(0x303C, static_cast<uint32_t>(r.left), 2);
    WriteSensorBytes(0x303E, static_cast<uint32_t>(r.width() + 16), 2);
    WriteFpgaWindow(r.width() / 4, r.height(), 2, 22);
  } else {
    WriteFpgaWindow(r.width() / 4, r.height(), r.left / 4 + 2, r.top + 12);
  }
  RewriteTiming();
}

int CUsb3Sony1M2::LineLength(uint16_t level) const {
  // Lengths of lines at half size, at USB3 and at USB2, for each speed level. They hold for skipping with 8 bits a
  // sample. With binning, lines have half these lengths at every depth.
  constexpr int kHalf[2][3] = {{720, 540, 360}, {864, 540, 432}};
  constexpr int kBlank[] = {496, 220, 88};
  constexpr double kPerColumn[] = {1.21, 0.69, 0.46};
  const bool usb3 = has(ZENTRIX_FLAG_USB3);
  const int depth = usb3 || !IsHighBitDepth() ? 1 : 2;
  int length;
  if (mode() != 0)
    length = skip() ? kHalf[!usb3][level] * depth : kHalf[!usb3][level] / 2;
  else if (usb3)
    length = std::max(width_ / 4 + kBlank[level], 360);
  else
    length = std::max(static_cast<int>(kPerColumn[level] * width_ + 372) * depth, 360);
  return length & ~3;
}

FrameTiming CUsb3Sony1M2::Expose(uint32_t time) const {
  const double clocks = mode() != 0 && !skip() ? 24.61 / 4 : 24.61;
  const auto base = static_cast<uint32_t>(mode() == 0 ? height_ + 40 : 550);
  return frame_timing(exposure_lines(time, clocks, line()),
                      {.base = base, .short_below = base - 6, .margin = 8, .long_shutter = 8, .early = 1});
}

int CUsb3Sony1M2::GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool) {
  MemberInfo::Grab how = info().grab;
  if (index != 0) how.packet /= 2;
  return ReadFrame(slot, index, stop, how);
}
