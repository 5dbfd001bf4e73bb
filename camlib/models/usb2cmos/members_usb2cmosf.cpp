#include "camlib/models/member_list.h"
#include "camlib/models/usb2cmos/records.h"
#include "camlib/models/usb2cmos/sensors.h"

namespace {

constexpr MemberInfo member(const char16_t* name, uint16_t product, uint32_t flags, uint8_t stills) {
  MemberInfo record = usb2cmos_member(kRecord3M1, name, {product}, flags | ZENTRIX_FLAG_ROI, 1, {13, 33, 45});
  record.stills = stills;
  record.matrix = &kMatrixUsb2CmosF3M1;
  return record;
}

class CUsb2CmosF3M1 final : public CUsb2Sensor3M1 {
 public:
  static constexpr MemberInfo kInfo = member(u"Usb2CmosF3M1", 0xA310, 0, 3);
  explicit CUsb2CmosF3M1(const CameraOpen& how) : CUsb2Sensor3M1(kInfo, how, kQuick, 2) {}
};

// This camera also takes pictures on demand, one for each call of SoftTrigger.
class CUsb2CmosF3M1Rev2 final : public CUsb2Sensor3M1 {
 public:
  static constexpr MemberInfo kInfo =
      member(u"Usb2CmosF3M1Rev2", 0xA312, ZENTRIX_FLAG_TRIGGER | ZENTRIX_FLAG_TRIGGER_SINGLE, 0);
  explicit CUsb2CmosF3M1Rev2(const CameraOpen& how) : CUsb2Sensor3M1(kInfo, how, kQuick, 2) {}

  HRESULT SoftTrigger(uint16_t count) override {
    if (trigger_mode() == ZENTRIX_TRIGGER_EXTERNAL) return S_FALSE;
    if (count) LoadRegisterTable({{7, 0}, {kPause, 1}, {7, 2}, {11, 1}});
    return S_OK;
  }
  void ApplyTriggerMode() override {
    InitSensor();
    ApplyGain();  // the sensor was reset and has lost its gain
  }
  void OnRoiSet() override {
    if (IsTriggerMode()) bFX3DMAClear();
  }
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb2CmosF3M1>, ZentrixImpl<CUsb2CmosF3M1Rev2>};

}  // namespace

std::span<const ModelMember> usb2cmosf_members() {
  return kMembers;
}
