#include "camlib/models/gain_codes.h"
#include "camlib/models/member_list.h"
#include "camlib/models/usb2cmos/records.h"
#include "camlib/models/usb2cmos/sensors.h"

namespace {

constexpr MemberInfo member(const MemberInfo& record, const char16_t* name, uint16_t product, uint32_t flags,
                            std::array<uint16_t, 3> fps) {
  return usb2cmos_member(record, name, {product}, flags | ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_NO_LOAD_WATCHER, 0, fps);
}

class CUsb2CmosC9M8 final : public CUsb2Sensor8M0 {
 public:
  static constexpr MemberInfo kInfo = member(kRecord9M8, u"Usb2CmosC9M8", 0x1188, ZENTRIX_FLAG_BINSKIP, {3, 12, 30});
  static constexpr DirectCmosSensor kSensor = large_sensor(calc_analog_gain_code, 1.15, 1.58);
  static constexpr Clock kClock{
      .pll = {4, 1, 8, 1, 4, 48}, .megahertz = 72, .still_blank = {3000, 2000, 1200}, .resets = false};
  static constexpr Program kProgram{
      kClock,
      k9M8,
      {{{3000, 2500, 2000, 1500, 1000, 440}, {2000, 1800, 1500, 1200, 800, 416}, {1200, 1000, 800, 600, 400, 208}}}};
  explicit CUsb2CmosC9M8(const CameraOpen& how) : CUsb2Sensor8M0(kInfo, how, kSensor, kProgram) {}
};

class CUsb2CmosC3M1 final : public CUsb2Sensor3M1 {
 public:
  static constexpr MemberInfo kInfo = member(kRecord3M1, u"Usb2CmosC3M1", 0x1186, 0, {11, 30, 43});
  static constexpr Program kProgram{{
      {4, {{899, 100}, {349, 150}, {349, 150}}},
      {2, {{1299, 150}, {449, 200}, {449, 200}}},
      {2, {{899, 100}, {349, 150}, {349, 150}}},
      {1, {{1299, 200}, {549, 250}, {549, 250}}},
      {1, {{899, 100}, {449, 200}, {449, 200}}},
      {1, {{142, 25}, {142, 25}, {142, 25}}},
  }};
  explicit CUsb2CmosC3M1(const CameraOpen& how) : CUsb2Sensor3M1(kInfo, how, kProgram) {}
};

class CUsb2CmosC5M0 final : public CUsb2Sensor5M0 {
 public:
  static constexpr MemberInfo kInfo = member(kRecord5M0, u"Usb2CmosC5M0", 0x1187, ZENTRIX_FLAG_BINSKIP, {7, 28, 90});
  static constexpr Program kProgram{.level = {{24, {24, 28, 28}},
                                              {24, {28, 30, 30}},
                                              {12, {16, 20, 22}},
                                              {6, {18, 22, 22}},
                                              {6, {20, 26, 26}},
                                              {6, {22, 30, 30}},
                                              {4, {16, 23, 28}}},
                                    .blank = {{450, 450}, {620, 960}, {600, 1600}}};
  explicit CUsb2CmosC5M0(const CameraOpen& how) : CUsb2Sensor5M0(kInfo, how, kProgram) {}
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb2CmosC9M8>, ZentrixImpl<CUsb2CmosC3M1>, ZentrixImpl<CUsb2CmosC5M0>};

}  // namespace

std::span<const ModelMember> usb2cmosc_members() {
  return kMembers;
}
