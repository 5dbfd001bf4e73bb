// The sensor of 4096 x 3288 pixels.
#include "camlib/models/exposure.h"
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb2cmos/sensors.h"

namespace {
constexpr DirectCmosSensor kSensor = large_sensor(gain_9m8, 1.515, 1.56, false);
constexpr int kSecondMegahertz = 36;
}  // namespace

CUsb2Sensor13M5::CUsb2Sensor13M5(const MemberInfo& info, const CameraOpen& how, const Program& program)
    : CLargeCmosGroup(info, how, kSensor), program_(program) {}

bool CUsb2Sensor13M5::AfterOpen() {
  ReadVariantFlag();
  return true;
}

bool CUsb2Sensor13M5::InitSensor() {
  if (!WaitForSensor(0, 0x2E00, 0xFF00, 61, 50)) return false;
  LoadRegisterTable({{kReset, 0x100}, {kPause, 100}});
  if (IsAltSensor())
    LoadRegisterTable({{kStream, 0},
                       {0x31C6, 0x8006},
                       {0x0112, 0x0C0C},
                       {0x31C0, 0},
                       {0x3140, 0x2214},
                       {0x304A, 0x0010},
                       {kPause, 30}});
  else
    LoadRegisterTable({{0x30E8, 0x8000},
                       {0x0112, 0x0C0C},
                       {kRun, 0x0010},
                       {0x3064, 0x0805},
                       {0x301E, 0x00A8},
                       {0x31AE, 0x0301},
                       {0x3176, 0x4000}});
  WritePll(IsAltSensor() ? program_.second_pll : program_.pll, 10, program_.pll_pause);
  WriteMode();
  LoadRegisterTable({{kRun, run()}, {kPause, 30}});
  RewriteTiming();
  LoadRegisterTable({{kPause, 10}, {kStream, 0}, {kPause, 10}, {kStream, 0x100}, {kPause, 10}});
  return true;
}

// Writes the registers that depend on the mode, and leaves the stream off.
void CUsb2Sensor13M5::WriteMode() {
  constexpr int kFrame[] = {3434, 1800, 980};
  const bool second = IsAltSensor();
  if (second) bFX2WriteResMode(static_cast<uint16_t>(mode()));
  Write(kStream, 0);
  const int binned = !binning() ? 0 : second ? 1024 : 2048, more = second ? 4 : 0;
  Hold hold(*this);
  WriteArea(window({}), {second ? 286 : 288, 32}, {more, 0});
  Write(kReadMode, 65 * increment() + binned + (second ? 512 : 0));
  if (!second) Write(kRowTiming, binning() ? 530 : 273);
  WriteOutputSize(size().width + more, size().height);
  Write(kFrameLength, kFrame[mode()]);
}

void CUsb2Sensor13M5::WriteLineTiming(uint16_t level) {
  if (IsAltSensor()) {
    const int line = program_.second_line[mode()][level] * (binning() ? 2 : 1);
    LoadRegisterTable({{kLine, line}, {kPause, 20}});
    KeepLine(line);
    megahertz_ = kSecondMegahertz;
    return;
  }
  const int line = program_.line[mode()][level], multiplier = program_.multiplier[level];
  Write(kStream, 0);
  if (multiplier) Write(kMultiplier, multiplier);
  LoadRegisterTable(
      {{kLine, line}, {kPause, program_.stopped_pause}, {kStream, 0x100}, {kPause, program_.running_pause}});
  KeepLine(line);
  megahertz_ = multiplier ? program_.megahertz * multiplier / program_.pll.back() : program_.megahertz;
}

uint32_t CUsb2Sensor13M5::ExposedLines(double time) const {
  return exposure_lines(time, megahertz_, line());
}

void CUsb2Sensor13M5::RewriteMode() {
  LoadRegisterTable({{kStream, 0}, {kPause, 10}});
  WriteMode();
  RewriteTiming();
  LoadRegisterTable({{kStream, 0x100}, {kPause, 10}});
  ApplyExposureTime();
}

void CUsb2Sensor13M5::ReinitMode(bool still) {
  SwitchTiming(still);
  WriteMode();
  LoadRegisterTable({{kPause, 100}, program_.resumes_by_run ? Reg{kRun, run()} : Reg{kStream, 0x100}, {kPause, 100}});
}

// With the sensor's second revision, the first frame after a change of size is unusable. So a still takes the second
// frame.
int CUsb2Sensor13M5::GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool still) {
  const int result = CLargeCmosGroup::GrabFrame(slot, index, stop, still);
  return still && IsAltSensor() && result == kGrabFrame ? CLargeCmosGroup::GrabFrame(slot, index, stop, still) : result;
}
