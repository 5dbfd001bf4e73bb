// The sensor of 2048 x 1536 pixels. In plain models the sensor determines how long lines and frames are; in models with
// an image processor the FPGA does.
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3sony/sensors.h"

namespace {

constexpr FpgaSensor kSensor{.hold = 0x3001,
                             .shutter = 0x301E,
                             .gain = 0x3014,
                             .gain_code = gain_tenth_db,
                             .line = 0x301B,
                             .frame = 0x3018,
                             .frame_order = FpgaSensor::BeforeShutter};
constexpr FpgaSensor kSensorIsp{.hold = 0x3001, .shutter = 0x301E, .gain = 0x3014, .gain_code = gain_tenth_db};

constexpr Reg kSetUp[] = {{0x3012, 0x0E}, {0x3013, 0x01}, {0x309D, 0x82}, {0x309F, 0x01}, {0x30B3, 0x91}};

}  // namespace

// ---- Cameras of the model Usb3SonyCmos3M1

CUsb3Sony3M1::CUsb3Sony3M1(const MemberInfo& info, const CameraOpen& how, const SonyMember& member)
    : CUsb3SonyGroup(info, how, I2C, kSensor, member) {}

bool CUsb3Sony3M1::InitSensor() {
  if (!WaitForSensor({{0x3484, 0x23}, {0x3485, 0x01}})) return false;
  WriteSonyMode(mode() != 0);
  LoadRegisterTable({{0x3003, 1},
                     {kPause, 10},
                     {0x3061, 0xA1},
                     {0x3062, 0x00},
                     {0x316C, 0x20},
                     {0x316D, 0x09},
                     {0x3170, 0x61},
                     {0x3171, 0x20},
                     {kPause, 10}});
  LoadRegisterTable(kSetUp);
  WriteBitDepth();
  LoadRegisterTable({{0x3000, 1},
                     {0x3005, 3},
                     {0x3009, 1},
                     {0x3007, 2},
                     {0x300A, 0},
                     {0x300B, 0},
                     {0x3130, 0x89},
                     {0x31EB, 0x80},
                     {0x3010, 1},
                     {0x3049, 0x0A}});
  RewriteTiming();
  LoadRegisterTable({{0x3000, 0}, {kPause, 25}, {0x3044, 0xF6}, {kPause, 3}, {0x3044, 0xB6}, {kPause, 3}, {0x3002, 0}});
  return true;
}

void CUsb3Sony3M1::StopSensor() {
  LoadRegisterTable({{0x3003, 1}, {kPause, 10}});
  Close();
}

void CUsb3Sony3M1::WriteFrameLength(uint32_t lines) {
  WriteSensorBytes(0x3103, lines - 1, 3);
  CUsb3SonyGroup::WriteFrameLength(lines);
}

FrameTiming CUsb3Sony3M1::Expose(uint32_t time) const {
  const uint32_t base = mode() == 0 ? 1920 : 1780;
  return frame_timing(exposure_lines(time, (mode() == 0 ? 22.18 : 30.5) * 2.46, line()),
                      {.base = base, .short_below = base - 10, .margin = 10, .long_shutter = 10, .longest = 0x1FFFF});
}

// ---- Cameras of the model Usb3SonyIspCmos3M1

CUsb3SonyIsp3M1::CUsb3SonyIsp3M1(const MemberInfo& info, const CameraOpen& how, const SonyMember& member)
    : CUsb3SonyGroup(info, how, I2C, kSensorIsp, member) {}

bool CUsb3SonyIsp3M1::InitSensor() {
  const bool full = mode() == 0;
  LoadRegisterTable({{0x3003, 1},
                     {kPause, 10},
                     {0x3061, full ? 0xB1 : 0xA1},
                     {0x3062, 0},
                     {0x316C, 0x2C},
                     {0x316D, 9 + full},
                     {0x3170, 0x60 + full},
                     {0x3171, full ? 0x18 : 0x16},
                     {kPause, 10}});
  LoadRegisterTable(kSetUp);
  WriteBitDepth();
  LoadRegisterTable({{0x3005, 2}, {0x300A, 0}, {0x300B, 0}, {0x3130, 0x89}, {0x31EB, 0x80}, {0x3010, 1}});
  WriteSonyMode(!full);
  LoadRegisterTable({{0x3007, full ? 0x41 : 0x11}, {0x3009, !full}});
  WriteRoi({});
  LoadRegisterTable({{0x3000, 0}, {kPause, 25}, {0x3044, 0xF5}, {kPause, 3}, {0x3044, 0xB5}, {kPause, 30}});
  OpenGate(10);
  StartIsp(1, 1);
  return true;
}

void CUsb3SonyIsp3M1::StopSensor() {
  CloseGate(10);
  LoadRegisterTable({{0x3003, 1}, {kPause, 10}});
  Close();
}

void CUsb3SonyIsp3M1::WriteWindow(const RawRect& r) {
  if (mode() == 0) {
    height_ = r.height();
    LoadRegisterTable({{0x3036, 12}});
    WriteSensorBytes(0x303C, static_cast<uint32_t>(r.left), 2);
    WriteSensorBytes(0x3038, static_cast<uint32_t>(r.top), 2);
    WriteSensorBytes(0x303E, static_cast<uint32_t>(r.width() + 32), 2);
    WriteSensorBytes(0x303A, static_cast<uint32_t>(r.height() + 32), 2);
    WriteFpgaWindow(r.width() / 8, r.height(), 2, 15);
  } else {
    height_ = 1080;
    WriteFpgaWindow(r.width() / 8, r.height(), (r.left + 8) / 8, r.top + 19);
  }
  RewriteTiming();
}

FrameTiming CUsb3SonyIsp3M1::Expose(uint32_t time) const {
  const auto height = static_cast<uint32_t>(height_);
  return frame_timing(exposure_lines(time, mode() == 0 ? 27 : 27 * 0.917, line()),
                      {.base = height + 100, .short_below = height + 90, .margin = 10, .long_shutter = 10});
}
