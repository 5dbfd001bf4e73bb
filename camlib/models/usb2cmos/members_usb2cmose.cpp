#include "camlib/models/member_list.h"
#include "camlib/models/usb2cmos/records.h"
#include "camlib/models/usb2cmos/sensors.h"

namespace {

class CUsb2CmosE1M2 final : public CUsb2SensorE1M2 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb2CmosE1M2",
      .product = {0x0A12},
      .flags = ZENTRIX_FLAG_MAINS | ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_ST4,
      .max_speed = 4,
      .speed = 4,
      .previews = 2,
      .stills = 0,
      .first_index = 0,
      .rows = 2,
      .size = {{{1280, 960, 1, 1, 0, 19}, {640, 480, 2, 1, 0, 38}}},
      .pitch = 3.75f,
      .transfer = 0x28000,
      .max_frame = 1230592,
      .exposure = {180, 800000000, 85000},
      .gain = {100, 1000, 100},
      .pulse = false,
      .grab = {.rows_per_packet = 128},
  };
  explicit CUsb2CmosE1M2(const CameraOpen& how) : CUsb2SensorE1M2(kInfo, how) {}
};

class CUsb2CmosE5M0 final : public CUsb2Sensor5M0 {
 public:
  static constexpr MemberInfo kInfo =
      usb2cmos_member(kRecord5M0, u"Usb2CmosE5M0", {0x0A51}, ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_BINSKIP, 1, {5, 18, 60});
  explicit CUsb2CmosE5M0(const CameraOpen& how) : CUsb2Sensor5M0(kInfo, how, kSlow) {}
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb2CmosE1M2>, ZentrixImpl<CUsb2CmosE5M0>};

}  // namespace

std::span<const ModelMember> usb2cmose_members() {
  return kMembers;
}
