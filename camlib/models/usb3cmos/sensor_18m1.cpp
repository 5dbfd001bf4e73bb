// The sensor of 4912 x 3684 pixels.
#include "camlib/models/fpga_camera.h"
#include "camlib/models/usb3cmos/sensors.h"

namespace {
constexpr DirectCmosSensor kSensor{.exposure = 0x3012, .line = 0x300C};
constexpr int kFrameLines = 0x0340, kLineLength = 0x0342;
}  // namespace

CUsb3Sensor18M1::CUsb3Sensor18M1(const MemberInfo& info, const CameraOpen& how) : CUsb3CmosGroup(info, how, kSensor) {
  has_extra_byte_ = false;
}

bool CUsb3Sensor18M1::AfterOpen() {
  Pause(50);
  WriteControl(3);
  Pause(30);
  return true;
}

bool CUsb3Sensor18M1::WaitForSensor(int reads, uint32_t pause) {
  if (!CUsb3CmosGroup::WaitForSensor(0, 0x0050, 0xFFFF, reads, pause)) return false;
  uint16_t clock = 0;
  // A failed read counts as a doubled clock, as does a cleared bit 0x2000. The flag must be set
  // before InitSensor chooses its divider and WriteLineTiming its line length.
  double_clock_ = !ReadSensor(0x3064, &clock) || (clock & 0x2000) == 0;
  return true;
}

void CUsb3Sensor18M1::WriteSetUp() {
  LoadRegisterTable({{kStream, 0},
                     {0x31BE, 0x000B},
                     {0x31AE, 0x0304},
                     {0x31C6, 0x8002},
                     {0x31C0, 0x06DB},
                     {0x0112, 0x0C0C},
                     {0x3F3C, 0x0001},
                     {0x3ED2, 0x449D},
                     {0x31E0, 0x0741},
                     {0x31E6, 0x1000},
                     {0x3EDE, 0x40E0},
                     {0x30B4, 0x0001},
                     {0x30B4, 0x0011}});
}

bool CUsb3Sensor18M1::InitSensor() {
  if (!WaitForSensor(61, 50)) return false;
  // The divider is 2 only for a doubled clock at USB2. This brings the doubled clock back to the
  // plain one, so WriteLineTiming needs just one USB2 case, at 210 MHz.
  const int divider = usb3() || !double_clock() ? 1 : 2;
  WriteClocks({{0x0304, 8}, {kMultiplier, 70}, {0x0302, divider}, {0x030A, divider}, {0x0300, 4}, {0x0308, 12}}, 30);
  WriteSetUp();
  WriteMode();
  LoadRegisterTable({{kRun, 0x0010}, {0x301E, 0}, {kRun, 0x001E}, {kPause, 30}});
  return true;
}

void CUsb3Sensor18M1::WriteMode() {
  // At full size this is 4916 / 4 - 3 = 1226. The width includes the four columns that are cut
  // off, but the height in the next register leaves out the two extra rows.
  bFX2WriteFpga(0, static_cast<uint16_t>((size().width + 4) / 4 - 3));
  bFX2WriteFpga(1, static_cast<uint16_t>(size().height));
  Hold hold(*this);
  WriteArea(window({}), {8, 8}, {4, 2});
  WriteOutputSize(size().width + 4, size().height + 2);
  // The frame is 500 lines longer than the picture, 4184 lines at full size.
  LoadRegisterTable({{kReadMode, read_mode()}, {kFrameLines, size().height + 500}});
}

int CUsb3Sensor18M1::read_mode() const {
  // The factor 65 is 0x41 and copies the increment into two bit fields. An increment of 3 gives
  // 0x20C3 in a mode other than 0, and 0x28C3 with binning.
  return 65 * increment() + (mode() ? 0x2000 : 0) + (binning() ? 0x0800 : 0);
}

void CUsb3Sensor18M1::WriteLine(int length, double clocks) {
  {
    // The inner block ends the hold right after the write, before the new length is kept for the
    // exposure.
    Hold hold(*this);
    Write(kLineLength, length);
  }
  KeepLine(length);
  megahertz_ = clocks;
}

void CUsb3Sensor18M1::WriteLineTiming(uint16_t level) {
  constexpr int kLine[4][3] = {{18000, 9500, 7600}, {15000, 8000, 6600}, {12000, 6500, 5600}, {9000, 5000, 4600}};
  constexpr int kUsb2Tenths[] = {32, 26, 14};
  // Level 3 in mode 0 is 9000 clocks. USB2 stretches this to 9000 * 32 / 10 = 28800. With a
  // doubled clock at USB3 it becomes 18000 at 420 MHz, which lasts as long as 9000 at 210 MHz.
  const int line = kLine[level][mode()];
  if (!usb3())
    WriteLine(line * kUsb2Tenths[mode()] / 10, 210);
  else if (double_clock())
    WriteLine(line * 2, 420);
  else
    WriteLine(line, 210);
}

void CUsb3Sensor18M1::SetGain(uint16_t percent) {
  Hold hold(*this);
  Write(0x305E, GainCode(percent));
}

void CUsb3Sensor18M1::ReinitMode(bool still) {
  LoadRegisterTable({{kReset, 0x0100}, {kPause, 30}});
  // After the reset the whole set-up is written again, including the wait for the sensor and the
  // test of its clock. Timing and gain follow, since InitSensor sets neither.
  InitSensor();
  SwitchTiming(still);
  ApplyGain();
  Pause(200);
}

// Other sensors go to standby after the stream has ended, this one before.
void CUsb3Sensor18M1::StopSensor() {
  Standby();
  WriteControl(0);
  Pause(10);
  Close();
}

void CUsb3Sensor18M1::Standby() {
  LoadRegisterTable({{kStream, 0}, {kPause, 20}});
}

HRESULT CUsb3Sensor18M1::GetTemperature(int16_t* tenths) {
  Write(0x30B4, 0x0011);
  uint16_t reading = 0;
  // If the read fails, *tenths stays unchanged. A reading of 390 gives (390 - 331.92) / 1.2261 *
  // 10, cut to 473, which is 47.3 degrees.
  if (!ReadSensor(0x30B2, &reading)) return E_FAIL;
  *tenths = static_cast<int16_t>((reading - 331.92) / 1.2261 * 10);
  return S_OK;
}

// ---- The same sensor with an image processor

CUsb3SensorIsp18M1::CUsb3SensorIsp18M1(const MemberInfo& info, const CameraOpen& how) : CUsb3Sensor18M1(info, how) {
  read_request_ = kRequestRead32;
  write_request_ = kRequestWriteOld;
}

HRESULT CUsb3SensorIsp18M1::get_FpgaVersion(char version[16]) {
  return Open() ? ReadFpgaVersion(version) : E_UNEXPECTED;
}

bool CUsb3SensorIsp18M1::AfterOpen() {
  // The result can be dropped, because the base function has no failing path.
  CUsb3Sensor18M1::AfterOpen();
  Pause(100);
  const bool ready = WaitUntil(2000, 100, [&] {
    uint16_t identity = 0;
    // A failed read counts as not ready yet, so polling goes on until the identity matches or the
    // time is up. The board version is read only after a match.
    return bFX3ReadSonyI2C(0xFFFF, &identity) && identity == 0x1820;
  });
  if (ready) ReadBoardVersion();
  return ready;
}

bool CUsb3SensorIsp18M1::InitSensor() {
  SendProcessFlags();
  Pause(100);
  if (!WaitForSensor(11, 100)) return false;
  Program();
  Pause(usb3() ? 300 : 800);
  StartIsp(4, 4);
  return true;
}

void CUsb3SensorIsp18M1::Program() {
  // Register 0x0304 is 24 at USB2 against 6 at USB3, so the clock is a quarter. WriteLineTiming
  // divides its megahertz by 4 to match; change both together.
  WriteClocks({{0x0304, usb3() ? 6 : 24}, {kMultiplier, 100}, {0x0302, 1}, {0x0300, 6}, {0x030A, 1}, {0x0308, 12}}, 30);
  bFX2WriteSonyBitdepth(IsHighBitDepth());
  WriteSetUp();
  bFX2WriteSonyMode(static_cast<uint16_t>(mode()));
  // This is the full window of the mode, whatever region was set before. WriteWindow also updates
  // height_ and the timing.
  WriteWindow({0, 0, size().width, size().height});
  WriteReadMode();
  LoadRegisterTable({{kRun, 0x0010}, {0x301E, 0}});
  SendExposure(1000);
  LoadRegisterTable({{kPause, 10}, {kRun, 0x001E}});
}

void CUsb3SensorIsp18M1::RewriteMode() {
  bFX2WriteSonyMode(static_cast<uint16_t>(mode()));
  WriteReadMode();
}

// The sensor counts columns from the right. It sends four columns and eight rows more than the window has.
void CUsb3SensorIsp18M1::WriteWindow(const RawRect& r) {
  // At full size, a region from column 0 to 1000 has column = 4912 - 1000 = 3912. With an
  // increment of 1, the sensor sends columns 3912 to 3912 + 1000 + 4 - 1 = 4915. In the other
  // modes the step scales window pixels to sensor pixels.
  const int step = 1 << mode(), last = increment(), column = size().width - r.right;
  height_ = r.height();
  {
    Hold hold(*this);
    LoadRegisterTable({{0x0344, column * step},
                       {0x0348, (column + r.width() + 4) * step - last},
                       {0x0346, r.top * step},
                       {0x034A, (r.bottom + 8) * step - last},
                       {0x034C, r.width() + 4},
                       {0x034E, r.height() + 8}});
    // The FPGA gets the window without the extra columns and rows. It counts the width in units of
    // four, which is why NormalizeRoi keeps the left and right edges at multiples of four.
    bFX2WriteFPGAV2(0xA200, static_cast<uint16_t>(r.width() / 4));
    bFX2WriteFPGAV2(0xA400, static_cast<uint16_t>(r.height()));
    bFX2WriteFPGAV2(0xA600, 0);
    bFX2WriteFPGAV2(0xA800, 2);
  }
  RewriteTiming();
}

RawRect CUsb3SensorIsp18M1::NormalizeRoi(const RawRect& wanted) const {
  const RawRect full{0, 0, size().width, size().height};
  // An empty rectangle stands for the full picture.
  if (wanted == RawRect{}) return full;
  // Edges move outwards, so the wanted region stays inside: columns 101 to 502 become 100 to 504,
  // and rows 51 to 301 become 50 to 302. Rounding comes before the minimum size of 360 x 320 is
  // applied.
  RawRect r{wanted.left & ~3, wanted.top & ~1, (wanted.right + 3) & ~3, (wanted.bottom + 1) & ~1};
  widen(r.left, r.right, 360, full.right);
  widen(r.top, r.bottom, 320, full.bottom);
  return r;
}

void CUsb3SensorIsp18M1::WriteRoi(const RawRect& region) {
  WriteWindow(window(region));
}

void CUsb3SensorIsp18M1::WriteLineTiming(uint16_t level) {
  constexpr int kUsb3[4][3] = {{19200, 16000, 12800}, {10800, 8000, 8400}, {7200, 5200, 6000}, {5400, 4000, 4800}};
  constexpr int kUsb2[4][3] = {{40000, 20000, 10000}, {30000, 18000, 9000}, {25000, 14000, 7000}, {20000, 10000, 5000}};
  constexpr int kUsb2High[4][3] = {
      {65000, 40000, 20000}, {60000, 36000, 18000}, {50000, 28000, 14000}, {40000, 20000, 10000}};
  const double clocks = double_clock() ? 534 : 267;
  const auto& usb2 = IsHighBitDepth() ? kUsb2High : kUsb2;
  if (!usb3()) return WriteLine(usb2[level][mode()], clocks / 4);
  // The fastest level at full size has its own line length for the high bit depth, 7000 instead of
  // 5400 clocks. The other USB3 entries serve both depths.
  const int line = level == 3 && mode() == 0 && IsHighBitDepth() ? 7000 : kUsb3[level][mode()];
  WriteLine(double_clock() ? line * 2 : line, clocks);
}

void CUsb3SensorIsp18M1::SetExposureTime(uint32_t time) {
  // The frame length follows the window, not the picture size: 3684 rows give 3784 lines. It is
  // written with each exposure, before the base class sets the shutter.
  Write(kFrameLines, height_ + 100);
  CUsb3Sensor18M1::SetExposureTime(time);
}

void CUsb3SensorIsp18M1::SetSensorBitDepth(bool high) {
  bFX2WriteSonyBitdepth(high);
  // The line lengths depend on the bit depth, so the timing must be written after the depth has
  // changed.
  RewriteTiming();
}

void CUsb3SensorIsp18M1::ReinitMode(bool) {
  LoadRegisterTable({{kReset, 0x0100}, {kPause, 30}});
  Program();
  // Program leaves the exposure of 1000 that it sends for the start. The user's exposure and gain
  // have to be restored after it.
  ApplyExposureAndGain();
  Pause(200);
}
