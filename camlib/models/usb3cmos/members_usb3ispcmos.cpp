#include "camlib/models/member_list.h"
#include "camlib/models/usb3cmos/sensors.h"

namespace {

class CUsb3IspCmos18M1 final : public CUsb3SensorIsp18M1 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3IspCmos18M1",
      .product = {0x1142},
      .product_usb2 = {0x1143},
      .flags = kUsb3CmosFlags | ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_BINSKIP | ZENTRIX_FLAG_GETTEMPERATURE |
               ZENTRIX_FLAG_BITDEPTH12 | ZENTRIX_FLAG_ISP,
      .max_speed = 3,
      .speed = 3,
      .previews = 3,
      .stills = 3,
      .rows = 5,
      .raw_bits = 12,
      .curve_allowed = true,
      .size = {{{4912, 3684, 1, 1, 3, 10}, {2456, 1842, 2, 1, 3, 22}, {1228, 922, 4, 1, 3, 60}}},
      .pitch = 1.25f,
      .transfer = 0x80000,
      .max_frame = 36202464,
      .exposure = {100, 2000000, 10000},
      .gain = {100, 500, 100},
      .wb = {392, 256, 438},
      .matrix = &kMatrix18M1,
      .pulse = false,
      .grab = {.packet = 0x80000, .extra = 52, .still_twice = true},
  };
  explicit CUsb3IspCmos18M1(const CameraOpen& how) : CUsb3SensorIsp18M1(kInfo, how) {}
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb3IspCmos18M1>};

}  // namespace

std::span<const ModelMember> usb3ispcmos_members() {
  return kMembers;
}
