// The family Usb3SonyCmos.
#include <algorithm>

#include "camlib/models/colour_matrices.h"
#include "camlib/models/gain_codes.h"
#include "camlib/models/usb3sony/group.h"
#include "camlib/models/zentrix_impl.h"

namespace {

// 1920 x 1200, one size. Its registers are reached through pages of the FPGA.
class CUsb3SonyCmos2M3Alt final : public CUsb3SonyGroup {  // ImplUsb3SonyCmos2M3Alt, eSizeUsb3SonyCmos2M3Alt
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3SonyCmos2M3Alt",
      .product = {0x4006},
      .product_usb2 = {0x4007},
      .flags = ZENTRIX_FLAG_MAINS | ZENTRIX_FLAG_USB3 | ZENTRIX_FLAG_BITDEPTH12 | ZENTRIX_FLAG_NO_LOAD_WATCHER,
      .max_speed = 2,
      .speed = 1,
      .previews = 1,
      .stills = 0,
      .first_index = 0,
      .rows = 1,
      .raw_bits = 12,
      .curve_allowed = true,
      .size = {{{1920, 1200, 1, 1, 2, 30}}},
      .pitch = 5.86f,
      .transfer = 0x3C000,
      .max_frame = 4612864,
      .exposure = {244, 2000000, 94000},
      .gain = {100, 5000, 100},
      .wb = {523, 256, 415},
      .matrix = &kMatrixUsb3Sony2M3Alt,
      .grab = {.rows_per_packet = 128, .extra = 4},
  };
  explicit CUsb3SonyCmos2M3Alt(const CameraOpen& how) : CUsb3SonyGroup(kInfo, how, 0x230B, 3750) {}

  bool StartSensor(uint32_t index) override {
    SetResolution(index);
    RestartSensor();
    Pause(20);
    WritePage(2, 0x00, 1);  // standby
    for (const auto& [reg, value] : kClock) WritePage(2, reg, value);
    bFX2WriteFPGAV2(0x0200, IsHighBitDepth());
    for (const auto& [reg, value] : kSetUp) WritePage(2, reg, value);
    bFX2WriteFPGAV2(0x2000, 0);
    WriteFrameLength(kFrame.base);
    for (const auto& [reg, value] : kWindow) WritePage(2, reg, value);
    SetSpeed(speed(), true);
    WritePage(4, 0x58, 0);
    WritePage(4, 0x59, 0);
    WritePage(2, 0x00, 0);
    Pause(20);
    WriteGate(1);
    return true;
  }
  void StopSensor() override {
    WriteGate(0);
    WritePage(2, 0x00, 1);
    Close();
  }

 private:
  using Pair = std::pair<uint8_t, uint8_t>;
  static constexpr Pair kClock[] = {{0x92, 0x10}, {0x93, 0x02}, {0x94, 0x10}, {0x95, 0x02}};
  // The beginning of the sensor's set-up; the rest of it keeps the sensor's own values.
  static constexpr Pair kSetUp[] = {{0x2E, 0x00}, {0x14, 0x01}, {0x16, 0x02}};
  static constexpr Pair kWindow[] = {{0x15, 0x00}, {0x1F, 0x00}, {0xA0, 0xA4}, {0xA5, 0x08}};
  static constexpr FrameRule kFrame{.base = 1254, .short_below = 1244, .margin = 10, .long_shutter = 10};

  // What is written between on and off takes effect together.
  void Hold(bool on) { WritePage(2, 0x0C, on); }

  void WriteLineTiming(uint16_t level) override {
    const int length = level == 0 ? 1000 : level == 1 ? 760 : 620;
    WriteLine(is_usb3() ? length : IsHighBitDepth() ? length * 4 : length * 2);
  }
  void SetExposureTime(uint32_t time) override {
    time = std::clamp(time, kInfo.exposure.minimum, kInfo.exposure.maximum);
    const FrameTiming t = frame_timing(exposure_lines(time, 23.65, line()), kFrame);
    Hold(true);
    WritePage(2, 0x9A, static_cast<uint8_t>(t.shutter));
    WritePage(2, 0x9B, static_cast<uint8_t>(t.shutter >> 8 & 0xF));
    WriteFrameLength(t.frame);
    Hold(false);
  }
  void SetGain(uint16_t percent) override {
    const uint16_t code = gain_tenth_db(percent);
    Hold(true);
    WritePage(4, 0x04, static_cast<uint8_t>(code));
    WritePage(4, 0x05, static_cast<uint8_t>(code >> 8 & 1));
    Hold(false);
  }
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb3SonyCmos2M3Alt>};

}  // namespace

std::span<const ModelMember> usb3sonycmos_members() {
  return kMembers;
}
