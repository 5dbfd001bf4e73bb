#include "camlib/models/gain_codes.h"
#include "camlib/models/member_list.h"
#include "camlib/models/usb2cmos/records.h"
#include "camlib/models/usb2cmos/sensors.h"

namespace {

constexpr uint32_t kBoth = ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_BINSKIP;

class CUsb2CmosA0M3 final : public CUsb2Sensor0M3 {
 public:
  static constexpr MemberInfo kInfo = usb2cmos_member(kRecord0M3, u"Usb2CmosA0M3", {0x6035}, 0, 0, {30, 80});
  explicit CUsb2CmosA0M3(const CameraOpen& how) : CUsb2Sensor0M3(kInfo, how) {}
};

class CUsb2CmosA1M3 final : public CUsb2Sensor1M3 {
 public:
  static constexpr MemberInfo kInfo = usb2cmos_member(kRecord1M3, u"Usb2CmosA1M3", {0x6130}, 0, 0, {15, 26, 50});
  explicit CUsb2CmosA1M3(const CameraOpen& how) : CUsb2Sensor1M3(kInfo, how) {}
};

class CUsb2CmosA1M9 final : public CUsb2Sensor1M9 {
 public:
  static constexpr MemberInfo kInfo = usb2cmos_member(kRecord1M9, u"Usb2CmosA1M9", {0x6201}, 0, 1, {12, 30});
  explicit CUsb2CmosA1M9(const CameraOpen& how) : CUsb2Sensor1M9(kInfo, how) {}
};

class CUsb2CmosA3M1 final : public CUsb2Sensor3M1 {
 public:
  static constexpr MemberInfo kInfo =
      usb2cmos_member(kRecord3M1, u"Usb2CmosA3M1", {0x6310}, ZENTRIX_FLAG_ROI, 1, {11, 30, 43});
  static constexpr Program kProgram{{
      {4, {{899, 100}, {349, 150}, {349, 150}}},
      {2, {{1299, 150}, {449, 200}, {449, 200}}},
      {2, {{899, 100}, {349, 150}, {349, 150}}},
      {1, {{1299, 200}, {549, 250}, {549, 250}}},
      {1, {{1099, 150}, {449, 200}, {449, 200}}},
      {1, {{899, 100}, {349, 150}, {349, 150}}},
  }};
  explicit CUsb2CmosA3M1(const CameraOpen& how) : CUsb2Sensor3M1(kInfo, how, kProgram) {}
};

class CUsb2CmosA5M0 final : public CUsb2Sensor5M0 {
 public:
  static constexpr MemberInfo kInfo =
      usb2cmos_member(kRecord5M0, u"Usb2CmosA5M0", {0x6510, 0x6512}, kBoth, 1, {5, 18, 60});
  explicit CUsb2CmosA5M0(const CameraOpen& how) : CUsb2Sensor5M0(kInfo, how, kSlow) {}
};

// Is added to the gain factors. Without it, 100 * 1.15 comes out just below 115, and is rounded down to 114.
constexpr double kNearly = 1e-6;
constexpr DirectCmosSensor kSensor = large_sensor(calc_analog_gain_code, 1.15 + kNearly, 1.58 + kNearly);
constexpr CUsb2Sensor8M0::Clock kClock{.pll = {4, 1, 8, 1, 4, 32}, .megahertz = 48, .still_blank = {3000, 2000, 1200}};
constexpr std::array<uint16_t, 6> kFull{3000, 2500, 2000, 1500, 1000, 440}, kHalf{2000, 1800, 1500, 1200, 800, 416};

class CUsb2CmosA8M0 final : public CUsb2Sensor8M0 {
 public:
  static constexpr MemberInfo kInfo = usb2cmos_member(kRecord8M0, u"Usb2CmosA8M0", {0x6801}, kBoth, 2, {2, 8, 27});
  static constexpr Program kProgram{kClock, k8M0, {kFull, kHalf, {1200, 1000, 800, 700, 600, 450}}};
  explicit CUsb2CmosA8M0(const CameraOpen& how) : CUsb2Sensor8M0(kInfo, how, kSensor, kProgram) {}
};

class CUsb2CmosA9M1 final : public CUsb2Sensor8M0 {
 public:
  static constexpr MemberInfo kInfo = usb2cmos_member(kRecord9M1, u"Usb2CmosA9M1", {0x6901}, kBoth, 2, {2, 8, 27});
  static constexpr Program kProgram{kClock, k9M1, {kFull, kHalf, {1200, 1000, 800, 600, 500, 400}}};
  explicit CUsb2CmosA9M1(const CameraOpen& how) : CUsb2Sensor8M0(kInfo, how, kSensor, kProgram) {}
};

class CUsb2CmosA9M8 final : public CUsb2Sensor8M0 {
 public:
  static constexpr MemberInfo kInfo = usb2cmos_member(kRecord9M8, u"Usb2CmosA9M8", {0x6010}, kBoth, 2, {2, 8, 27});
  static constexpr Program kProgram{kClock, k9M8, {kFull, kHalf, {1200, 1000, 800, 600, 400, 208}}};
  explicit CUsb2CmosA9M8(const CameraOpen& how) : CUsb2Sensor8M0(kInfo, how, kSensor, kProgram) {}
};

class CUsb2CmosA13M5 final : public CUsb2Sensor13M5 {
 public:
  static constexpr MemberInfo kInfo =
      usb2cmos_member(kRecord13M5, u"Usb2CmosA13M5", {0x6014}, ZENTRIX_FLAG_BINSKIP, 2, {3, 11, 32});
  static constexpr Program kProgram{.pll = {8, 2, 8, 4, 4, 128},
                                    .second_pll = {4, 2, 12, 2, 8, 48},
                                    .megahertz = 48,
                                    .line = {{{9300, 9100, 8900, 8700, 8500, 8300},
                                              {5200, 5000, 4800, 4600, 4400, 4200},
                                              {3200, 3000, 2800, 2600, 2400, 2200}}},
                                    .second_line = {{{6000, 5700, 5400, 5100, 4800, 4500},
                                                     {4200, 3600, 3300, 3000, 2700, 2400},
                                                     {3000, 2700, 2400, 2100, 1800, 1500}}},
                                    .pll_pause = 5,
                                    .stopped_pause = 20,
                                    .running_pause = 30,
                                    .resumes_by_run = true};
  explicit CUsb2CmosA13M5(const CameraOpen& how) : CUsb2Sensor13M5(kInfo, how, kProgram) {}
};

constexpr ModelMember kMembers[] = {
    ZentrixImpl<CUsb2CmosA0M3>, ZentrixImpl<CUsb2CmosA1M3>, ZentrixImpl<CUsb2CmosA1M9>,
    ZentrixImpl<CUsb2CmosA3M1>, ZentrixImpl<CUsb2CmosA5M0>, ZentrixImpl<CUsb2CmosA8M0>,
    ZentrixImpl<CUsb2CmosA9M1>, ZentrixImpl<CUsb2CmosA9M8>, ZentrixImpl<CUsb2CmosA13M5>,
};

}  // namespace

std::span<const ModelMember> usb2cmosa_members() {
  return kMembers;
}
