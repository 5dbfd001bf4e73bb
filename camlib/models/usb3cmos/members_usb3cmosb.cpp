#include "camlib/models/member_list.h"
#include "camlib/models/usb3cmos/sensors.h"

namespace {

class CUsb3CmosB3M1 final : public CUsb3Sensor3M1 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(kRecord, {u"Usb3CmosB3M1", {0xC310}, {0xD310}});
  explicit CUsb3CmosB3M1(const CameraOpen& how) : CUsb3Sensor3M1(kInfo, how) {}
};
class CUsb3CmosB4M9 final : public CUsb3Sensor4M9 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(kRecord, {u"Usb3CmosB4M9", {0xC510}, {0xD510}});
  explicit CUsb3CmosB4M9(const CameraOpen& how) : CUsb3Sensor4M9(kInfo, how) {}
};
class CUsb3CmosB8M5 final : public CUsb3Sensor9M8 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(kRecord8M5, {u"Usb3CmosB8M5", {0xC850}, {0xD850}});
  explicit CUsb3CmosB8M5(const CameraOpen& how) : CUsb3Sensor9M8(kInfo, how, k8M5) {}
};
class CUsb3CmosB9M8 final : public CUsb3Sensor9M8 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(kRecord9M8, {u"Usb3CmosB9M8", {0xC010}, {0xD010}});
  explicit CUsb3CmosB9M8(const CameraOpen& how) : CUsb3Sensor9M8(kInfo, how, k9M8) {}
};
class CUsb3CmosB13M5 final : public CUsb3Sensor13M5 {
 public:
  static constexpr MemberInfo kInfo = usb3_member(kRecord, {u"Usb3CmosB13M5", {0xC014, 0xCB14}, {0xD014, 0xDB14}});
  explicit CUsb3CmosB13M5(const CameraOpen& how) : CUsb3Sensor13M5(kInfo, how) {}
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb3CmosB3M1>, ZentrixImpl<CUsb3CmosB4M9>, ZentrixImpl<CUsb3CmosB8M5>,
                                    ZentrixImpl<CUsb3CmosB9M8>, ZentrixImpl<CUsb3CmosB13M5>};

}  // namespace

std::span<const ModelMember> usb3cmosb_members() {
  return kMembers;
}
