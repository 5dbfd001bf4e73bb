// The family Usb2FpgaCmos: USB2 cameras whose FPGA sets the timing and the window of the frames and passes 8-bit pixels
// on. Each model has a sensor of its own.
#include <algorithm>

#include "camlib/models/colour_matrices.h"
#include "camlib/models/fpga_camera.h"
#include "camlib/models/gain_codes.h"
#include "camlib/models/member_list.h"
#include "camlib/models/sensor.h"
#include "platform/math.h"

namespace {

class CUsb2FpgaCmosGroup : public PLHlper<CEzusbCmos, FpgaCamera> {
 public:
  CUsb2FpgaCmosGroup(const MemberInfo& info, const CameraOpen& how, const FpgaSensor& sensor, int step_x, int step_y)
      : PLHlper(info, how, sensor, FpgaRegion{step_x, step_y, 368, 304}, uint16_t{0x8200}) {}
  RawRect NormalizeRoi(const RawRect& wanted) const override { return FitRegion(wanted); }
  void WriteRoi(const RawRect& region) override { WriteRegion(region); }

  void StopSensor() override {  // the model 5M3 overrides this function
    CloseGate();
    LoadRegisterTable({{0x3003, 1}, {kPause, 10}});
    Close();
  }

 protected:
  // Waits until the sensor shows its identity. A sensor that never does so is started all the same.
  void WaitForSensor(uint16_t reg, uint16_t identity, int tries, uint32_t pause) {
    for (uint16_t value = 0; !(ReadSensor(reg, &value) && value == identity) && --tries > 0;) Pause(pause);
  }

 private:
  void WriteFpga(uint16_t reg, uint16_t value) override { bFX2WriteFPGAObscure(reg, value); }
  void WriteSensor(uint16_t reg, uint8_t value) override { bFX2WriteSensor(reg, value); }
};

constexpr MemberInfo member(const char16_t* name, uint16_t product, uint8_t rows, uint32_t transfer) {
  return {
      .name = name,
      .product = {product},
      .flags = ZENTRIX_FLAG_MAINS | ZENTRIX_FLAG_ROI,
      .max_speed = 2,
      .speed = 2,
      .previews = 2,
      .stills = 2,
      .first_index = 0,
      .rows = rows,
      .curve_allowed = true,
      .size = {},
      .pitch = 0,
      .transfer = transfer,
      .max_frame = 0,
      .exposure = {105, 15000000, 10000},
      .gain = {100, 5000, 100},
      .pulse = false,
      .grab = {.packet = transfer},
  };
}

// ---- 1280 x 960. At half this size, pixels are binned or skipped.

class CUsb2FpgaCmos1M2 final : public CUsb2FpgaCmosGroup {
 public:
  static constexpr MemberInfo kInfo = [] {
    MemberInfo info = member(u"Usb2FpgaCmos1M2", 0x110F, 3, 0x8000);
    info.flags |= ZENTRIX_FLAG_BINSKIP;
    info.stills = 0;
    info.size = {{{1280, 960, 1, 1, 1, 26}, {640, 480, 2, 1, 1, 53}}};
    info.pitch = 3.75f;
    info.max_frame = 1230592;
    info.wb = {457, 256, 457};
    info.matrix = &kMatrixUsb3Sony1M2;
    return info;
  }();
  explicit CUsb2FpgaCmos1M2(const CameraOpen& how) : CUsb2FpgaCmosGroup(kInfo, how, kSensor, 2, 2) {}

 private:
  static constexpr FpgaSensor kSensor{.hold = 0x3001, .shutter = 0x3020, .gain = 0x3014, .gain_code = gain_tenth_db};
  // InitSensor writes these values. Registers that this class writes nowhere keep the sensor's own values.
  static constexpr Reg kSetUp[] = {{0x300F, 0}, {0x3012, 44}, {0x3013, 1},  {0x3016, 9},   {0x301D, 194},
                                   {0x3270, 3}, {0x3298, 0},  {0x329A, 18}, {0x329B, 241}, {0x329C, 12}};

  bool InitSensor() override {
    WaitForSensor(0x3382, 0x5700, 5, 20);
    LoadRegisterTable({{0x3003, 1}, {kPause, 10}, {0x305C, 44}, {0x305D, 0}, {0x305E, 44}, {0x305F, 0}, {kPause, 10}});
    LoadRegisterTable(kSetUp);
    bFX2WriteFPGAObscure(0x0200, 0);
    if (mode() == 0)
      LoadRegisterTable({{0x3005, 1}, {0x3006, 0}, {0x3007, 64}});
    else
      WriteSkipMode();
    WriteRoi({});
    LoadRegisterTable({{0x3009, 17}, {0x3044, 1}, {0x3054, 103}, {0x300A, 0}, {0x300B, 0}, {0x3000, 0}, {kPause, 30}});
    OpenGate();
    return true;
  }
  void WriteSkipMode() { LoadRegisterTable({{0x3005, skip()}, {0x3006, skip() ? 51 : 34}, {0x3007, 0}}); }
  void RewriteMode() override {
    WriteSkipMode();
    ApplyExposureTime();
  }
  void WriteWindow(const RawRect& r) override {
    if (mode() == 0) {
      cut_x_ = 1280 - r.width();
      cut_y_ = 960 - r.height();
      LoadRegisterTable({{0x3036, 16}});
      WriteSensorBytes(0x3038, static_cast<uint32_t>(r.top + 8), 2);
      WriteSensorBytes(0x303A, static_cast<uint32_t>(r.height()), 2);
      WriteSensorBytes(0x303C, static_cast<uint32_t>(r.left + 12), 2);
      WriteSensorBytes(0x303E, static_cast<uint32_t>(r.width()), 2);
      WriteFpgaWindow(r.width(), r.height(), 4, 17);
    } else {
      cut_x_ = cut_y_ = 0;
      WriteFpgaWindow(r.width(), r.height(), r.left + 8, r.top + 13);
    }
    RewriteTiming();
  }
  int LineLength(uint16_t level) const override {
    constexpr int kLines[2][3] = {{3600, 2500, 1900}, {1900, 1250, 950}};
    return kLines[mode()][level] - cut_x_;
  }
  FrameTiming Expose(uint32_t time) const override {
    const double clocks = 56.95 / (mode() == 0 ? 1 : skip() ? 2 : 4);
    const auto base = static_cast<uint32_t>(mode() == 0 ? 1100 - cut_y_ : 550);
    return frame_timing(exposure_lines(time, clocks, line()),
                        {.base = base, .short_below = base - 7, .margin = 8, .long_shutter = 8});
  }

  std::atomic<int> cut_x_{0}, cut_y_{0};  // number of columns and rows of the full picture outside the window
};

// ---- 1920 x 1080

class CUsb2FpgaCmos2M1 final : public CUsb2FpgaCmosGroup {
 public:
  static constexpr MemberInfo kInfo = [] {
    MemberInfo info = member(u"Usb2FpgaCmos2M1", 0x1106, 1, 0x20000);
    info.previews = 1;
    info.stills = 0;
    info.size = {{{1920, 1080, 1, 1, 1, 16}}};
    info.pitch = 2.9f;
    info.max_frame = 2076032;
    info.wb = {450, 256, 450};
    info.matrix = &kMatrixUsb2Fpga2M1;
    return info;
  }();
  explicit CUsb2FpgaCmos2M1(const CameraOpen& how) : CUsb2FpgaCmosGroup(kInfo, how, kSensor, 4, 4) {}

 private:
  static constexpr FpgaSensor kSensor{
      .hold = 0x3001, .shutter = 0x3020, .gain = 0x3014, .gain_bytes = 1, .gain_code = gain_third_db};
  static constexpr Reg kSetUp[] = {{0x300F, 0}, {0x33B3, 4}};

  bool InitSensor() override {
    WaitForSensor(0x301E, 0xB200, 30, 30);
    LoadRegisterTable({{0x3003, 1},
                       {kPause, 10},
                       {0x305C, 24},
                       {0x305D, 0},
                       {0x305E, 32},
                       {0x305F, 1},
                       {0x315E, 26},
                       {0x3164, 26},
                       {0x3480, 73},
                       {kPause, 10}});
    LoadRegisterTable(kSetUp);
    LoadRegisterTable({{0x3005, 1},
                       {0x3046, 1},
                       {0x3007, 64},
                       {0x3009, 18},
                       {0x3012, 100},
                       {0x3013, 0},
                       {0x300A, 0},
                       {0x300B, 0},
                       {0x3129, 0},
                       {0x317C, 0},
                       {0x31EC, 14}});
    bFX2WriteFPGAObscure(0x0200, 0);
    WriteRoi({});
    LoadRegisterTable({{0x3000, 0}, {kPause, 30}});
    OpenGate();
    return true;
  }
  void WriteWindow(const RawRect& r) override {
    height_ = r.height();
    WriteSensorBytes(0x303C, static_cast<uint32_t>(r.top + 8), 2);
    WriteSensorBytes(0x303E, static_cast<uint32_t>(r.height()), 2);
    WriteSensorBytes(0x3040, static_cast<uint32_t>(r.left + 12), 2);
    WriteSensorBytes(0x3042, static_cast<uint32_t>(r.width()), 2);
    WriteFpgaWindow(r.width(), r.height(), 0, 13);
    RewriteTiming();
  }
  int LineLength(uint16_t level) const override {
    constexpr int kLines[] = {6800, 5100, 3400};
    return kLines[level];
  }
  FrameTiming Expose(uint32_t time) const override {
    const auto height = static_cast<uint32_t>(height_);
    return frame_timing(exposure_lines(time, 66.5, line()),
                        {.base = height + 45, .short_below = height + 38, .margin = 8, .long_shutter = 7, .early = 1});
  }

  std::atomic<int> height_{1080};  // height of the window that the sensor sends
};

// ---- 2048 x 1536 pixels; the smaller size is the middle of the picture, 1920 x 1080

class CUsb2FpgaCmos3M1 final : public CUsb2FpgaCmosGroup {
 public:
  static constexpr MemberInfo kInfo = [] {
    MemberInfo info = member(u"Usb2FpgaCmos3M1", 0x1107, 2, 0x20000);
    info.size = {{{2048, 1536, 1, 1, 1, 10}, {1920, 1080, 1, 1, 1, 15}}};
    info.pitch = 2.5f;
    info.max_frame = 3148288;
    info.wb = {230, 252, 255};
    info.matrix = &kMatrixUsb2Fpga3M1;
    return info;
  }();
  explicit CUsb2FpgaCmos3M1(const CameraOpen& how) : CUsb2FpgaCmosGroup(kInfo, how, kSensor, 8, 2) {}

  void SwitchResolution(uint32_t index, bool entering_still) override {
    if (!switch_mode(index)) return;
    ReinitMode();
    ApplyGain();  // the sensor was reset and has lost its gain
    SwitchTiming(entering_still, 0);
    Run();
    Pause(200);
  }

 private:
  static constexpr FpgaSensor kSensor{.hold = 0x3001,
                                      .shutter = 0x301E,
                                      .gain = 0x3014,
                                      .gain_code = gain_tenth_db,
                                      .frame_order = FpgaSensor::BeforeShutter};
  static constexpr Reg kSetUp[] = {{0x3012, 14},   {0x3107, 0},    {0x3108, 0},    {0x3109, 0},
                                   {0x310A, 0},    {0x310B, 0},    {0x332A, 0xFF}, {0x332B, 0xFF},
                                   {0x332C, 0xFF}, {0x332D, 0xFF}, {0x332E, 0xFF}, {0x333D, 3}};

  bool InitSensor() override {
    WaitForSensor(0x3016, 0x0900, 30, 30);
    ReinitMode();
    Run();
    return true;
  }
  void ReinitMode() {
    const bool full = mode() == 0;
    LoadRegisterTable({{0x3003, 1},
                       {kPause, 10},
                       {0x3061, full ? 161 : 129},
                       {0x3062, 0},
                       {0x306C, 32},
                       {0x306D, 10},
                       {0x3170, 98},
                       {0x3171, full ? 32 : 24},
                       {kPause, 10}});
    LoadRegisterTable(kSetUp);
    SendReady(1);
    LoadRegisterTable({{0x3000, 1}, {0x3005, 2}, {0x3007, 0}, {0x3009, 2}, {0x300A, 0}, {0x300B, 0}, {0x3010, 1}});
    LoadRegisterTable({{0x3007, full ? 64 : 16}, {0x3130, full ? 137 : 77}, {0x31EB, full ? 128 : 68}});
    WriteRoi({});
  }
  void Run() {
    LoadRegisterTable({{0x3000, 0}, {kPause, 25}, {0x3044, 229}, {kPause, 20}, {0x3044, 165}, {kPause, 30}});
    OpenGate();
  }
  void WriteWindow(const RawRect& r) override {
    height_ = r.height();
    if (mode() == 0) {
      Hold(true);
      LoadRegisterTable({{0x3036, 12}});
      WriteSensorBytes(0x3038, static_cast<uint32_t>(r.top + 8), 2);
      WriteSensorBytes(0x303A, static_cast<uint32_t>(r.height()), 2);
      WriteSensorBytes(0x303C, static_cast<uint32_t>(r.left + 8), 2);
      WriteSensorBytes(0x303E, static_cast<uint32_t>(r.width()), 2);
      WriteFpgaWindow(r.width() / 4, r.height(), 0, 13);
      Hold(false);
    } else {
      WriteFpgaWindow(r.width() / 4, r.height(), (r.left + 8) / 4, r.top + 21);
    }
    RewriteTiming();
  }
  int LineLength(uint16_t level) const override {
    constexpr int kLines[2][3] = {{9720, 6480, 3480}, {8280, 5520, 2760}};
    return kLines[mode()][level];
  }
  FrameTiming Expose(uint32_t time) const override {
    const auto base = static_cast<uint32_t>(mode() == 0 ? height_ + 145 : 1125);
    return frame_timing(exposure_lines(time, mode() == 0 ? 64 : 48, line()),
                        {.base = base, .short_below = base - 10, .margin = 10, .long_shutter = 10});
  }

  std::atomic<int> height_{1536};  // height of the window that the sensor sends
};

// ---- 3072 x 1728 pixels; the smaller size is a part of the binned picture, 1280 x 720

class CUsb2FpgaCmos5M3 final : public CUsb2FpgaCmosGroup {
 public:
  static constexpr MemberInfo kInfo = [] {
    MemberInfo info = member(u"Usb2FpgaCmos5M3", 0x1108, 2, 0x20000);
    info.size = {{{3072, 1728, 1, 1, 1, 6}, {1280, 720, 2, 1, 1, 35}}};
    info.pitch = 2.4f;
    info.max_frame = 5312000;
    info.wb = {516, 256, 418};
    info.matrix = &kMatrixUsb3Sony6M3;
    return info;
  }();
  explicit CUsb2FpgaCmos5M3(const CameraOpen& how) : CUsb2FpgaCmosGroup(kInfo, how, kSensor, 8, 2) {}

  void StopSensor() override {
    CloseGate();
    LoadRegisterTable({{0x3009, 1}, {kPause, 20}});
    Close();
  }
  void SwitchResolution(uint32_t index, bool entering_still) override {
    if (!switch_mode(index)) return;
    CloseGate();
    ReinitMode();
    SwitchTiming(entering_still, 0);
    Run();
    Pause(200);
  }

 private:
  static constexpr FpgaSensor kSensor{.hold = 0x3007, .shutter = 0x3034, .gain = 0x301F, .gain_code = gain_offset_db};
  static constexpr Reg kSetUp[] = {{0x3011, 0}, {0x32E8, 0}, {0x32E9, 0}, {0x32EA, 0}, {0x32EB, 0},
                                   {0x32EC, 0}, {0x32F4, 0}, {0x32F5, 0}, {0x32F6, 0}, {0x32F7, 0},
                                   {0x32F8, 0}, {0x33B9, 0}, {kPause, 5}, {0x310C, 0}, {0x33DA, 8}};

  bool InitSensor() override {
    WaitForSensor(0x3011, 0x1000, 30, 30);
    LoadRegisterTable({{0x3009, 1}, {kPause, 20}});
    LoadRegisterTable(kSetUp);
    Pause(10);
    ReinitMode();
    Run();
    return true;
  }
  void ReinitMode() {
    const bool full = mode() == 0;
    SendReady(1);
    Hold(true);
    LoadRegisterTable({{0x3004, 3},
                       {0x3059, 49},
                       {0x301B, 30},
                       {0x3015, 0},
                       {0x3016, 0},
                       {0x300E, full ? 0 : 36},
                       {0x300F, full ? 50 : 2},
                       {0x3010, !full},
                       {0x3066, full ? 6 : 4},
                       {0x300D, full ? 5 : 0},
                       {0x3101, 48}});
    WriteRoi({});
    Hold(false);
    LoadRegisterTable({{0x305E, 0}});
  }
  void Run() {
    LoadRegisterTable({{0x3000, 6}, {kPause, 3}, {0x3000, 0}, {kPause, 25}});
    OpenGate();
  }
  void WriteWindow(const RawRect& r) override {
    cut_ = info().size[static_cast<size_t>(mode())].width - r.width();
    WriteFpgaWindow(r.width() / 4, r.height(), (r.left + 4) / 4, r.top + (mode() == 0 ? 19 : 15));
    Pause(10);
    RewriteTiming();
  }
  int LineLength(uint16_t level) const override {
    constexpr int kFull[] = {30000, 17280, 12600}, kHalf[] = {7560, 3800, 2160};
    return mode() == 0 ? kFull[level] - 3 * cut_ : kHalf[level];
  }
  FrameTiming Expose(uint32_t time) const override {
    const uint32_t base = mode() == 0 ? 1768 : 1650;
    const int lines = std::max(mul_div(static_cast<int>(time), 128, line()), 1);
    return frame_timing(static_cast<uint32_t>(lines),
                        {.base = base, .short_below = base - 7, .margin = 8, .long_shutter = 8});
  }

  std::atomic<int> cut_{0};  // number of columns of the full picture that lie outside the sensor's readout window
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb2FpgaCmos1M2>, ZentrixImpl<CUsb2FpgaCmos2M1>,
                                    ZentrixImpl<CUsb2FpgaCmos3M1>, ZentrixImpl<CUsb2FpgaCmos5M3>};

}  // namespace

std::span<const ModelMember> usb2fpgacmos_members() {
  return kMembers;
}
