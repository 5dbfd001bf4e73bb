#include "camlib/models/member_list.h"
#include "camlib/models/usb3cmos/sensor_16m2.h"
#include "camlib/models/usb3cmos/sensors.h"

namespace {

class CUsb3CmosA3M1 final : public CUsb3Sensor3M1 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(kRecord, {u"Usb3CmosA3M1", {0x3310}, {0x4310}});
  explicit CUsb3CmosA3M1(const CameraOpen& how) : CUsb3Sensor3M1(kInfo, how) {}
};

constexpr MemberInfo record_4m9() {
  MemberInfo info = CUsb3Sensor4M9::kRecord;
  info.wb = {331, 256, 378};
  info.matrix = &kMatrixUsb3CmosA4M9;
  return info;
}
class CUsb3CmosA4M9 final : public CUsb3Sensor4M9 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(record_4m9(), {u"Usb3CmosA4M9", {0x3510, 0x3511}, {0x4510, 0x4511}});
  explicit CUsb3CmosA4M9(const CameraOpen& how) : CUsb3Sensor4M9(kInfo, how) {}
};
class CUsb3CmosA8M5 final : public CUsb3Sensor9M8 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(kRecord8M5, {u"Usb3CmosA8M5", {0x3850}, {0x4850}});
  explicit CUsb3CmosA8M5(const CameraOpen& how) : CUsb3Sensor9M8(kInfo, how, k8M5) {}
};
class CUsb3CmosA9M8 final : public CUsb3Sensor9M8 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(kRecord9M8, {u"Usb3CmosA9M8", {0x3010}, {0x4010}});
  explicit CUsb3CmosA9M8(const CameraOpen& how) : CUsb3Sensor9M8(kInfo, how, k9M8) { keeps_long_lines_ = true; }
};
class CUsb3CmosA13M5 final : public CUsb3Sensor13M5 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(kRecord, {u"Usb3CmosA13M5", {0x3014, 0x3B14}, {0x4014, 0x4B14}});
  explicit CUsb3CmosA13M5(const CameraOpen& how) : CUsb3Sensor13M5(kInfo, how) {}
};

class CUsb3CmosA16M2 final : public CUsb3Sensor16M2 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3CmosA16M2",
      .product = {0x3016},
      .product_usb2 = {0x4016},
      .flags = kUsb3CmosFlags | ZENTRIX_FLAG_BITDEPTH12,
      .max_speed = 2,
      .speed = 2,
      .previews = 3,
      .stills = 3,
      .rows = 3,
      .raw_bits = 12,
      .curve_allowed = true,
      .size = {{{4632, 3488, 1, 1, 2, 6}, {2320, 1740, 2, 1, 2, 15}, {1536, 1160, 3, 1, 2, 26}}},
      .pitch = 1.335f,
      .transfer = 0x80000,
      .max_frame = 32323120,
      .exposure = {244, 2000000, 94000},
      .gain = {100, 1400, 100},
      .wb = {518, 256, 427},
      .matrix = &kMatrix16M2,
      .grab = {.packet = 0x80000, .extra = 4, .still_twice = true},
  };
  explicit CUsb3CmosA16M2(const CameraOpen& how) : CUsb3Sensor16M2(kInfo, how) {}
};

class CUsb3CmosA18M1 final : public CUsb3Sensor18M1 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3CmosA18M1",
      .product = {0x3018},
      .product_usb2 = {0x4018},
      .flags = kUsb3CmosFlags | ZENTRIX_FLAG_BINSKIP | ZENTRIX_FLAG_GETTEMPERATURE,
      .max_speed = 3,
      .speed = 3,
      .previews = 3,
      .stills = 3,
      .rows = 5,
      .curve_allowed = true,
      .size = {{{4912, 3684, 1, 1, 0, 7}, {2456, 1842, 2, 1, 0, 22}, {1228, 922, 4, 1, 0, 60}}},
      .pitch = 1.25f,
      .transfer = 0x4CC00,
      .max_frame = 18101232,
      .exposure = {100, 2000000, 85000},
      .gain = {100, 500, 100},
      .wb = {153, 100, 171},
      .matrix = &kMatrix18M1,
      .pulse = false,
      .grab = {.packet = 0x4CC00, .extra = 4, .still_twice = true},
  };
  explicit CUsb3CmosA18M1(const CameraOpen& how) : CUsb3Sensor18M1(kInfo, how) {}
};

constexpr ModelMember kMembers[] = {
    ZentrixImpl<CUsb3CmosA3M1>,  ZentrixImpl<CUsb3CmosA4M9>,  ZentrixImpl<CUsb3CmosA8M5>, ZentrixImpl<CUsb3CmosA9M8>,
    ZentrixImpl<CUsb3CmosA13M5>, ZentrixImpl<CUsb3CmosA16M2>, ZentrixImpl<CUsb3CmosA18M1>};

}  // namespace

std::span<const ModelMember> usb3cmosa_members() {
  return kMembers;
}
