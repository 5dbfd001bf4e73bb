// The family Usb2CmosF.
#include "camlib/models/colour_matrices.h"
#include "camlib/models/tone_curves.h"
#include "camlib/models/usb2cmos/sensor_3m1.h"
#include "camlib/models/zentrix_impl.h"

namespace {

constexpr CUsb2Sensor3M1::Timing kTiming[] = {
    {4, {{153, 100}, {281, 100}, {257, 60}}}, {2, {{353, 150}, {181, 100}, {357, 50}}},
    {2, {{153, 100}, {81, 50}, {257, 40}}},   {1, {{553, 200}, {281, 150}, {457, 60}}},
    {1, {{353, 150}, {181, 100}, {357, 50}}}, {1, {{153, 100}, {81, 50}, {257, 40}}},
};

constexpr MemberInfo member(const char16_t* name, uint16_t product, uint32_t flags, uint8_t stills) {
  return {
      .name = name,
      .product = {product},
      .flags = flags,
      .max_speed = 5,
      .speed = 5,
      .previews = 3,
      .stills = stills,
      .first_index = 1,
      .rows = 3,
      .curve_allowed = true,
      .size = {{{2048, 1536, 1, 1, 0, 13}, {1024, 768, 2, 1, 0, 33}, {680, 510, 3, 1, 0, 45}}},
      .pitch = 3.2f,
      .transfer = 0x40000,
      .max_frame = 3148288,
      .exposure = {244, 2000000, 94000},
      .gain = {100, 500, 100},
      .wb = {115, 100, 122},
      .matrix = &kMatrixUsb2CmosF3M1,
      .tone = &kTone3M1,
      .grab = {.rows_per_packet = 128},
  };
}

class CUsb2CmosF3M1 final : public CUsb2Sensor3M1 {  // ImplUsb2CmosF3M1, eSizeUsb2CmosF3M1
 public:
  static constexpr MemberInfo kInfo = member(u"Usb2CmosF3M1", 0xA310, ZENTRIX_FLAG_MAINS | ZENTRIX_FLAG_ROI, 3);
  explicit CUsb2CmosF3M1(const CameraOpen& how) : CUsb2Sensor3M1(kInfo, how, kTiming) {}
};

// Takes pictures on demand too, one for each call.
class CUsb2CmosF3M1Rev2 final : public CUsb2Sensor3M1 {  // ImplUsb2CmosF3M1Rev2, eSizeUsb2CmosF3M1Rev2
 public:
  static constexpr MemberInfo kInfo =
      member(u"Usb2CmosF3M1Rev2", 0xA312,
             ZENTRIX_FLAG_MAINS | ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_TRIGGER | ZENTRIX_FLAG_TRIGGER_SINGLE, 0);
  explicit CUsb2CmosF3M1Rev2(const CameraOpen& how) : CUsb2Sensor3M1(kInfo, how, kTiming) {}

  HRESULT SoftTrigger(uint16_t count) override {
    if (trigger_mode() == 2) return S_FALSE;  // only the camera's input counts
    if (count == 0) return S_OK;
    bFX2WriteSensor(7, 0);
    Pause(1);
    bFX2WriteSensor(7, 2);
    bFX2WriteSensor(11, 1);
    return S_OK;
  }
  void ApplyTriggerMode() override {
    InitSensor();
    ApplyRoi();
  }
  void OnTriggerModeSet() override {
    if (IsTriggerMode()) bFX3DMAClear();
  }
  void SwitchResolution(uint32_t, bool) override {}
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb2CmosF3M1>, ZentrixImpl<CUsb2CmosF3M1Rev2>};

}  // namespace

std::span<const ModelMember> usb2cmosf_members() {
  return kMembers;
}
