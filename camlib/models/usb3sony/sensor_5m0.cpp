// The sensor of 2448 x 2048 pixels, which can also send half this size.
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3sony/sensors.h"

namespace {

constexpr FpgaSensor kSensor{.hold = 0x0208, .shutter = 0x028D, .gain = 0x0404, .gain_code = gain_tenth_db};

constexpr Reg kSetUp[] = {{0x0201, 0xC0}, {0x0F02, 0x6E}, {0x0F04, 0xE3}};
constexpr Reg kSetUpRev2[] = {{0x0201, 0xD0}, {0x0202, 0xAA}, {0x0210, 0x28}};
constexpr Reg kLevels[] = {{0x0205, 0x10}, {0x020C, 0x01}, {0x0216, 0x01}, {0x0219, 0x00},
                           {0x021C, 0x10}, {0x029E, 0x0A}, {0x02A0, 0x08}};
constexpr Reg kLevelsIsp[] = {{0x0205, 0x10}, {0x020C, 0x01}, {0x020E, 0x01}, {0x0216, 0x01}, {0x0219, 0x00},
                              {0x021B, 0x01}, {0x021C, 0x10}, {0x029E, 0x0A}, {0x02A0, 0x08}};
constexpr Reg kLevelsRev2[] = {{0x020E, 0x01}, {0x0219, 0x00}, {0x029E, 0x08}, {0x02A0, 0x04}};

constexpr double kClocks = 24.539;

}  // namespace

constexpr CUsb3Sony5M0::Revision CUsb3Sony5M0::kMono{kSetUp, kLevels, 8, {1, 16}, {8, 14}, kClocks, 0x321E, 0};
constexpr CUsb3Sony5M0::Revision CUsb3Sony5M0::kIsp{kSetUp, kLevelsIsp, 8, {2, 16}, {16, 14}, kClocks, 0x121E, 30};
constexpr CUsb3Sony5M0::Revision CUsb3Sony5M0::kRev2{kSetUpRev2, kLevelsRev2, 4,      {2, 12},
                                                     {4, 12},    2 * kClocks, 0x321E, 30};
constexpr CUsb3Sony5M0::Revision CUsb3Sony5M0::kIspRev2{kSetUpRev2, kLevelsRev2, 4,      {2, 12},
                                                        {4, 12},    2 * kClocks, 0x121E, 30};

CUsb3Sony5M0::CUsb3Sony5M0(const MemberInfo& info, const CameraOpen& how, const SonyMember& member,
                           const Revision& revision)
    : CUsb3SonyGroup(info, how, Relay, kSensor, member), revision_(revision) {}

bool CUsb3Sony5M0::InitSensor() {
  if (revision_.pause) Pause(revision_.pause);
  LoadRegisterTable({{0x0289, 0x16}, {0x028A, 0}, {0x028B, 0x16}, {0x028C, 0}});
  LoadRegisterTable(revision_.set_up);
  WriteBitDepth();
  LoadRegisterTable(revision_.levels);
  LoadRegisterTable({{0x0454, 0}, {0x0455, 0}, {0x0412, 0x09}, {0x0236, 0xF0}, {0x02AF, 0x0E}});
  ProgramMode();
  Run();
  if (has(ZENTRIX_FLAG_ISP)) StartIsp(4, 2);
  return true;
}

void CUsb3Sony5M0::StopSensor() {
  bFX2WriteFPGAV2(0x0A00, 0);
  LoadRegisterTable({{0x0200, 1}});
  Close();
}

void CUsb3Sony5M0::Run() {
  LoadRegisterTable({{0x0200, 0}, {kPause, 25}});
  OpenGate(10);
}

void CUsb3Sony5M0::ProgramMode() {
  if (mode() == 0)
    LoadRegisterTable({{0x020D, 0x00}, {0x0500, 0x03}});
  else if (has(ZENTRIX_FLAG_BINSKIP))
    LoadRegisterTable({{0x020D, skip() ? 0x11 : 0x12}, {0x0500, 0x00}});
  else
    LoadRegisterTable({{0x020D, 0x11}, {0x0500, 0x00}});
  if (has(ZENTRIX_FLAG_BINSKIP)) LoadRegisterTable({{0x021B, mode() == 0 || skip()}});
  WriteRoi({});
}

void CUsb3Sony5M0::RewriteMode() {
  LoadRegisterTable({{0x020D, skip() ? 0x11 : 0x12}, {0x021B, skip()}});
  RewriteTiming();
}

void CUsb3Sony5M0::SwitchResolution(uint32_t index, bool entering_still) {
  if (!switch_mode(index)) return;
  CloseGate(10);
  LoadRegisterTable({{0x0200, 1}});
  ProgramMode();
  // Returns how bright the pictures of the half size or of the full size are, where 1 is the usual brightness. Where
  // the user can choose between binning and skipping, binning makes the half size twice as bright.
  const auto light = [&](bool half) { return half && !skip() ? 2 : 1; };
  if (has(ZENTRIX_FLAG_BINSKIP)) SwitchTiming(entering_still, speed(), light(mode() == 0), light(mode() != 0));
  Run();
}

void CUsb3Sony5M0::WriteWindow(const RawRect& r) {
  const int unit = revision_.unit;
  if (mode() == 0) {
    height_ = r.height();
    WriteSensorBytes(0x0510, static_cast<uint32_t>(r.left), 2);
    WriteSensorBytes(0x0512, static_cast<uint32_t>(r.top), 2);
    WriteSensorBytes(0x0514, static_cast<uint32_t>(r.width() + 16), 2);
    WriteSensorBytes(0x0516, static_cast<uint32_t>(r.height() + 8), 2);
    WriteFpgaWindow(r.width() / unit, r.height(), revision_.full[0], revision_.full[1]);
  } else {
    WriteFpgaWindow(r.width() / unit, r.height(), (r.left + revision_.half[0]) / unit, r.top + revision_.half[1]);
  }
  RewriteTiming();
}

FrameTiming CUsb3Sony5M0::Expose(uint32_t time) const {
  const bool binned = mode() != 0 && has(ZENTRIX_FLAG_BINSKIP) && !skip();
  const auto base = static_cast<uint32_t>(mode() == 0 ? height_ + 46 : 1070);
  return frame_timing(exposure_lines(time, binned ? 2 * revision_.clocks : revision_.clocks, line()),
                      {.base = base, .short_below = base - 10, .margin = 10, .long_shutter = 10});
}

HRESULT CUsb3Sony5M0::GetTemperature(int16_t* tenths) {
  // These writes make the sensor keep the present temperature for reading.
  LoadRegisterTable({{0x021D, 1}, {0x021D, 0}});
  uint16_t low = 0, high = 0;
  if (!bFX3ReadSonyI2C(revision_.thermometer, &low) ||
      !bFX3ReadSonyI2C(static_cast<uint16_t>(revision_.thermometer + 1), &high))
    return E_FAIL;
  const int raw = (high & 0xFF) << 8 | (low & 0xFF);
  *tenths = static_cast<int16_t>((246.312 - raw * 0.304) * 10);
  return S_OK;
}
