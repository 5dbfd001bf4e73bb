// CCDs of 1360 x 1024 pixels.
#include <algorithm>
#include <array>

#include "camlib/models/colour_matrices.h"
#include "camlib/models/member_list.h"
#include "camlib/models/usb2ccd/ccd.h"

namespace {

constexpr int kFrame = 1054, kQ = 30;

// Returns the register table of the analog front end, the chip that reads the CCD. pulse is the length of a pulse, and
// first_clock the place in a line where the pixels begin; both are in clocks. Registers that the table doesn't name
// keep the chip's own values.
constexpr auto front_end_table(int pulse, int first_clock) {
  const int line = first_clock + 1360;
  return std::to_array<Reg>({{0x10, 1},
                             {kPause, 16},
                             {0x90, 2},
                             {0x91, 2},
                             {0x450, (line << 13) + 3},
                             {0x454, line << 13},
                             {0x45A, (pulse << 13) + 56},
                             {0x464, (line << 13) + 3},
                             {0x468, line << 13},
                             {0x46E, (pulse << 13) + 56},
                             {0x47F, kFrame << 13},
                             {0x480, 0x3FFE000 + line},
                             {0x880, 0},
                             {0x00, 0xF004},
                             {0x01, 8},
                             {0x04, 1},
                             {0x05, 0x0F},
                             {0x06, 0},
                             {0x21, 0},
                             {0x22, (kQ << 13) + first_clock},
                             {0x30, 0},
                             {0x31, 0x12000},
                             {0x32, 0x12000},
                             {0x33, 0x12000},
                             {0x34, 0x11000},
                             {0x35, 3},
                             {0x36, 0x711177},
                             {0x37, 0x20},
                             {0x38, 0x41E},
                             {0xEA, 0x60},
                             {0x16, 1},
                             {kPause, 30},
                             {0x15, 1},
                             {kPause, 48},
                             {0x11, 1}});
}
constexpr auto kTable = front_end_table(392, 474);

constexpr Usb2Ccd kCcd{
    .modes = {{.table = kTable, .frame = kFrame, .first_clock = 474, .line = 1834, .q = kQ}},
    .gain = 495,
    .standard_gain_code = 225,
};

constexpr MemberInfo kRev2{
    .name = u"Usb2FpgaCcdB1M39Rev2",
    .product = {0x814E},
    .flags = ZENTRIX_FLAG_PROGRESSIVE,
    .max_speed = 1,
    .speed = 1,
    .previews = 1,
    .rows = 1,
    .curve_allowed = true,
    .size = {{{1360, 1024, 1, 1, 1, 15}}},
    .pitch = 6.45f,
    .transfer = 0x55000,
    .max_frame = 1394512,
    .exposure = {126, 240000000, 12000},
    .gain = {100, 500, 100},
    .wb = {317, 256, 384},
    .matrix = &kMatrixCcd1M39,
    .tone = &kToneCcd,
    .grab = {.rows_per_packet = 256},
};

class CUsb2FpgaCcdB1M39Rev2 final : public CUsb2CcdGroup {
 public:
  static constexpr MemberInfo kInfo = kRev2;
  explicit CUsb2FpgaCcdB1M39Rev2(const CameraOpen& how) : CUsb2CcdGroup(kInfo, how, kCcd) {}
};

constexpr MemberInfo rev3() {
  MemberInfo info = kRev2;
  info.name = u"Usb2FpgaCcdB1M39Rev3";
  info.product = {0x814D};
  info.flags |= ZENTRIX_FLAG_BITDEPTH12 | ZENTRIX_FLAG_TRIGGER_SOFTWARE;
  info.max_speed = info.speed = 3;
  info.raw_bits = 12;
  info.max_frame = 2789024;
  return info;
}

// The speed level of this camera sets how long a row of pixels takes, so each change of speed writes all registers
// again. The camera can also send single pictures.
class CUsb2FpgaCcdB1M39Rev3 final : public CUsb2CcdGroup {
 public:
  static constexpr MemberInfo kInfo = rev3();
  explicit CUsb2FpgaCcdB1M39Rev3(const CameraOpen& how) : CUsb2CcdGroup(kInfo, how, kCcd) {}

  bool StartSensor(uint32_t index) override {
    SetResolution(index);
    if (!Program()) return false;
    StartStream();
    return true;
  }
  void StopSensor() override {
    SoftTrigger(0);
    CUsb2CcdGroup::StopSensor();
  }
  void SetSpeed(uint16_t level, bool force) override {
    level = std::min<uint16_t>(level, info().max_speed);
    if (speed_.exchange(level) != level || force) Program();
  }
  HRESULT SoftTrigger(uint16_t count) override {
    bFX2WriteFPGA(kFrames, 0);
    Pause(10);
    if (count) bFX2WriteFPGA(kFrames, count);
    return S_OK;
  }
  void ApplyTriggerMode() override {
    SoftTrigger(IsTriggerMode() ? 0 : kAllFrames);
    Pause(20);
    ClearDma();
  }

 private:
  // The FPGA register for the number of frames to send, and its value for frames without end.
  static constexpr uint16_t kFrames = 13, kAllFrames = 0xFFFF;

  bool Program() {
    // The pulse length for front_end_table at each speed level, and how much longer the pulse is with high bit depth,
    // both in clocks.
    constexpr int kPulse[] = {692, 592, 492, 392}, kHighDepth = 1466;
    const int pulse = kPulse[speed()] + (IsHighBitDepth() ? kHighDepth : 0), first_clock = pulse + 82;
    SoftTrigger(0);
    Pause(5);
    const auto table = front_end_table(pulse, first_clock);
    const bool done = LoadMode({.table = table,
                                .frame = kFrame,
                                .first_clock = static_cast<uint16_t>(first_clock),
                                .line = static_cast<uint16_t>(first_clock + 1360),
                                .q = kQ},
                               kClocks);
    ApplyExposureAndGain();
    if (!IsTriggerMode()) SoftTrigger(kAllFrames);
    return done;
  }
  void SetSensorBitDepth(bool) override {
    Program();
    ClearDma();
  }
  void ClearDma() {
    bFX3DMAClear();
    Pause(30);
  }
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb2FpgaCcdB1M39Rev2>, ZentrixImpl<CUsb2FpgaCcdB1M39Rev3>};

}  // namespace

std::span<const ModelMember> usb2fpgaccdb_members() {
  return kMembers;
}
