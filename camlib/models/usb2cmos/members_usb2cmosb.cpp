#include "camlib/models/gain_codes.h"
#include "camlib/models/member_list.h"
#include "camlib/models/usb2cmos/records.h"
#include "camlib/models/usb2cmos/sensors.h"

namespace {

constexpr MemberInfo member(const MemberInfo& record, const char16_t* name, uint16_t product, uint32_t flags,
                            uint8_t first_index, std::array<uint16_t, 3> fps) {
  return usb2cmos_member(record, name, {product}, flags | ZENTRIX_FLAG_NO_LOAD_WATCHER, first_index, fps);
}
constexpr uint32_t kBoth = ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_BINSKIP;

class CUsb2CmosB3M1 final : public CUsb2Sensor3M1 {
 public:
  static constexpr MemberInfo kInfo = member(kRecord3M1, u"Usb2CmosB3M1", 0xF310, ZENTRIX_FLAG_ROI, 1, {13, 33, 45});
  explicit CUsb2CmosB3M1(const CameraOpen& how) : CUsb2Sensor3M1(kInfo, how, kQuick) {}
};

class CUsb2CmosB5M0 final : public CUsb2Sensor5M0 {
 public:
  static constexpr MemberInfo kInfo = member(kRecord5M0, u"Usb2CmosB5M0", 0xF510, kBoth, 1, {7, 20, 56});
  static constexpr Program kProgram{.level = {{12, {24, 24, 24}},
                                              {8, {20, 20, 20}},
                                              {9, {24, 24, 24}},
                                              {8, {24, 24, 24}},
                                              {6, {20, 20, 20}},
                                              {8, {28, 28, 28}},
                                              {4, {16, 16, 16}}},
                                    .blank = {{468, 468}, {640, 1860}, {500, 1680}},
                                    .vertical_blank = 48};
  explicit CUsb2CmosB5M0(const CameraOpen& how) : CUsb2Sensor5M0(kInfo, how, kProgram) {}
};

constexpr DirectCmosSensor kSensor8M0 = large_sensor(calc_analog_gain_code, 1.15, 1.58),
                           kSensor9M8 = large_sensor(gain_9m8, 1.15, 1.58);
constexpr CUsb2Sensor8M0::Clock kClock{.pll = {6, 1, 12, 1, 1, 24}, .megahertz = 96, .still_blank = {6000, 5000, 3000}};

class CUsb2CmosB8M0 final : public CUsb2Sensor8M0 {
 public:
  static constexpr MemberInfo kInfo = member(kRecord8M0, u"Usb2CmosB8M0", 0xF800, kBoth, 2, {5, 10, 52});
  static constexpr Program kProgram{kClock,
                                    k8M0,
                                    {{{6000, 3500, 3000, 2500, 2200, 1972},
                                      {3000, 2500, 2000, 1500, 1200, 800},
                                      {2500, 2000, 1600, 1300, 1000, 700}}}};
  explicit CUsb2CmosB8M0(const CameraOpen& how) : CUsb2Sensor8M0(kInfo, how, kSensor8M0, kProgram) {}
};

class CUsb2CmosB9M1 final : public CUsb2Sensor8M0 {
 public:
  static constexpr MemberInfo kInfo = member(kRecord9M1, u"Usb2CmosB9M1", 0xF900, kBoth, 2, {5, 10, 52});
  static constexpr Program kProgram{kClock,
                                    k9M1,
                                    {{{8000, 4000, 3500, 3000, 2500, 2024},
                                      {5000, 3000, 2500, 1800, 1200, 812},
                                      {3000, 2000, 1800, 1500, 1250, 756}}}};
  explicit CUsb2CmosB9M1(const CameraOpen& how) : CUsb2Sensor8M0(kInfo, how, kSensor8M0, kProgram) {}
};

class CUsb2CmosB9M8 final : public CUsb2Sensor8M0 {
 public:
  static constexpr MemberInfo kInfo = member(kRecord9M8, u"Usb2CmosB9M8", 0xF010, kBoth, 2, {5, 15, 48});
  static constexpr Program kProgram{kClock,
                                    k9M8,
                                    {{{6000, 4000, 3500, 3000, 2500, 1832},
                                      {5000, 3000, 2500, 2000, 1500, 916},
                                      {6000, 3500, 3000, 2500, 1800, 1208}}}};
  explicit CUsb2CmosB9M8(const CameraOpen& how) : CUsb2Sensor8M0(kInfo, how, kSensor9M8, kProgram) {}
};

class CUsb2CmosB13M5 final : public CUsb2Sensor13M5 {
 public:
  static constexpr MemberInfo kInfo =
      member(kRecord13M5, u"Usb2CmosB13M5", 0xF014, ZENTRIX_FLAG_BINSKIP, 2, {3, 11, 46});
  static constexpr Program kProgram{.pll = {8, 1, 8, 2, 4, 128},
                                    .second_pll = {4, 2, 12, 2, 8, 48},
                                    .megahertz = 96,
                                    .multiplier = {80, 112, 112, 128, 128, 128},
                                    .line = {{{13000, 13000, 11000, 13000, 11000, 10500},
                                              {6000, 6000, 5500, 6000, 5500, 5300},
                                              {3500, 3500, 3000, 3500, 3000, 2800}}},
                                    .second_line = {{{6600, 5700, 5400, 5100, 4800, 4500},
                                                     {4200, 3600, 3300, 3000, 2700, 2400},
                                                     {3000, 2700, 2400, 2100, 1800, 1500}}},
                                    .stopped_pause = 30};
  explicit CUsb2CmosB13M5(const CameraOpen& how) : CUsb2Sensor13M5(kInfo, how, kProgram) {}
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb2CmosB3M1>, ZentrixImpl<CUsb2CmosB5M0>,
                                    ZentrixImpl<CUsb2CmosB8M0>, ZentrixImpl<CUsb2CmosB9M1>,
                                    ZentrixImpl<CUsb2CmosB9M8>, ZentrixImpl<CUsb2CmosB13M5>};

}  // namespace

std::span<const ModelMember> usb2cmosb_members() {
  return kMembers;
}
