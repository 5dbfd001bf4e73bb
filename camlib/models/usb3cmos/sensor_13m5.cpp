// The sensor of 4096 x 3286 pixels.
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3cmos/sensors.h"

namespace {
constexpr DirectCmosSensor kSensor = large_sensor(gain_9m8, 1.15, 1.58, false);
constexpr int kLostClocks = 1340;
}  // namespace

CUsb3Sensor13M5::CUsb3Sensor13M5(const MemberInfo& info, const CameraOpen& how)
    : CUsb3CmosGroup(info, how, kSensor, kLostClocks) {
  has_extra_byte_ = false;
}

bool CUsb3Sensor13M5::StartSensor(uint32_t index) {
  // With the second id, the control value 3 and its pause must come before the base class starts
  // the sensor, because InitSensor can only go on once the sensor answers with its identity.
  if (has_second_id()) {
    WriteControl(3);
    Pause(30);
  }
  if (!CUsb3CmosGroup::StartSensor(index)) return false;
  LoadRegisterTable({{kStream, 0}, {kPause, 10}, {kStream, 0x0100}, {kPause, 10}});
  return true;
}

bool CUsb3Sensor13M5::InitSensor() {
  // The mask 0xFF00 leaves the low byte of the identity open. If the sensor does not answer in
  // time, nothing is programmed and the start fails.
  if (!WaitForSensor(0, 0x2E00, 0xFF00, 61, 50)) return false;
  LoadRegisterTable({{kReset, 0x0100}, {kPause, 30}});
  if (has_second_id())
    LoadRegisterTable({{kStream, 0},
                       {0x31C6, 0x8006},
                       {0x0112, 0x0C0C},
                       {0x31C0, 0x06DB},
                       {0x3140, 0x2214},
                       {0x304A, 0x0010},
                       {kPause, 30}});
  else
    LoadRegisterTable({{0x0112, 0x0C0C}, {kRun, 0x0010}, {0x3064, 0x0805}, {0x31AE, 0x0301}});
  // The revision is tested before the port, so the second one gets the same clock set-up at USB3
  // and USB2.
  WritePll(has_second_id() ? Pll{4, 1, 12, 1, 8, 66}
           : usb3()        ? Pll{4, 1, 8, 1, 6, 115}
                           : Pll{8, 2, 8, 4, 4, 128},
           0, 5);
  WriteMode();
  LoadRegisterTable({{kRun, run()}, {kPause, 30}});
  return true;
}

void CUsb3Sensor13M5::WriteMode() {
  constexpr int kFrame[] = {3432, 1844, 1000};
  const int cut = has_second_id() ? 4 : 0;  // number of columns that the FPGA cuts off
  if (cut) {
    // At full size the second revision sends 4096 + 4 columns, and the FPGA gets 4100 / 4 - 3 =
    // 1022.
    bFX2WriteFpga(0, static_cast<uint16_t>((size().width + cut) / 4 - 3));
    Pause(30);
  }
  Write(kStream, 0);
  Hold hold(*this);
  // The cut moves the start column from 288 to 286 and widens the area by four. The output width
  // below must include the same four columns, as the FPGA was told to expect them.
  WriteArea(window({}), {288 - cut / 2, 32}, {cut, 0});
  WriteOutputSize(size().width + cut, size().height);
  // 65 is 0x41, so the product puts the increment into two bit fields at once: 3 gives 0xC3, and
  // with binning 0x06C3.
  LoadRegisterTable({{kReadMode, 65 * increment() + (binning() ? 0x0600 : 0x0200)}, {kFrameLength, kFrame[mode()]}});
}

void CUsb3Sensor13M5::WriteLineTiming(uint16_t level) {
  // Length of a line in clocks: a row for each speed level, with a value for each mode. The third mode has two values,
  // for skipping and for binning.
  constexpr uint16_t kUsb3[4][4] = {
      {5700, 3600, 2400, 3300}, {5100, 3000, 2100, 3000}, {4800, 2700, 1950, 2400}, {4500, 2400, 1800, 2400}};
  constexpr uint16_t kUsb3Second[4][4] = {
      {5700, 3600, 2400, 3300}, {5100, 3000, 2100, 3000}, {4800, 2700, 1800, 2700}, {4500, 2400, 1500, 2400}};
  constexpr uint16_t kUsb2[4][4] = {
      {15000, 8700, 7200, 8700}, {13200, 7800, 6300, 7800}, {12300, 6900, 5400, 6900}, {11400, 6000, 4500, 6000}};
  const auto& lines = !usb3() ? kUsb2 : has_second_id() ? kUsb3Second : kUsb3;
  // Only the third mode tells binning from skipping. At level 3 of the first revision at USB3, it
  // takes 1800 clocks with skipping and 2400 with binning.
  const int line = lines[level][mode() == 2 && binning() ? 3 : mode()];
  LoadRegisterTable({{kLine, line}, {kPause, 20}});
  KeepLine(line);
  megahertz_ = has_second_id() ? 99 : 95.83;
}

void CUsb3Sensor13M5::ReinitMode(bool still) {
  SwitchTiming(still);
  WriteMode();
  // WriteMode has left kStream at 0. The restart goes through kRun here, while RewriteMode sets
  // kStream itself.
  LoadRegisterTable({{kPause, 100}, {kRun, run()}, {kPause, 100}});
}

void CUsb3Sensor13M5::RewriteMode() {
  Write(kStream, 0);
  WriteMode();
  RewriteTiming();
  Write(kStream, 0x0100);
  // The line length differs between modes, so the same exposure time needs another number of
  // lines. This has to follow RewriteTiming.
  ApplyExposureTime();
}

void CUsb3Sensor13M5::Standby() {
  LoadRegisterTable({{kStream, 0}, {kPause, 20}});
}
