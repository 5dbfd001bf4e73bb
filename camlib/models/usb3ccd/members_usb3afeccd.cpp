// CCD cameras without a cooler.
#include "camlib/models/member_list.h"
#include "camlib/models/usb3ccd/ccd_sizes.h"

namespace {

constexpr uint32_t kFlags = ZENTRIX_FLAG_PROGRESSIVE | ZENTRIX_FLAG_USB3 | ZENTRIX_FLAG_BITDEPTH14 |
                            ZENTRIX_FLAG_TRIGGER_SOFTWARE | ZENTRIX_FLAG_NO_LOAD_WATCHER;
constexpr uint32_t kMono = kFlags | ZENTRIX_FLAG_MONO;

constexpr MemberInfo uncooled(MemberInfo info, const CcdName& name, uint32_t flags) {
  info.exposure.maximum = 1000000000;
  return ccd_info(info, name, flags);
}

// ---- 1376 x 1040

class CUsb3AfeCcd1M43Group : public CUsb3CcdGroup {
 public:
  using CUsb3CcdGroup::CUsb3CcdGroup;
  void StopSensor() override {
    Write(0x0000, 3);
    CUsb3CcdGroup::StopSensor();
  }
};

constexpr CcdReg kSetUp1M43[] = {{0x0138, 0xA3B11}, {0x0000, 20}}, kOther1M43[] = {{0x0138, 0xA3614}, {0x0000, 20}};
constexpr CcdReg kSetUp1M43Mono[] = {{0x0138, 0xA3B11}, {0x0104, 4}, {0x0000, 20}},
                 kOther1M43Mono[] = {{0x0138, 0xA3614}, {0x0104, 4}, {0x0000, 20}};
constexpr Usb3Ccd ccd_1m43(std::span<const CcdReg> set_up, std::span<const CcdReg> other) {
  Usb3Ccd ccd = ccd_boards(k1M43.ccd, {0x0825, set_up}, {0x1825, other});
  ccd.speeds[1].usb3 = 701;
  ccd.clocks = 53.846;
  return ccd;
}

class CUsb3AfeCcd1M43Mono final : public CUsb3AfeCcd1M43Group {
 public:
  static constexpr MemberInfo kInfo = uncooled(k1M43.info, {u"Usb3AfeCcd1M43Mono", 0x1083, 0x1097}, kMono);
  static constexpr Usb3Ccd kCcd = ccd_1m43(kSetUp1M43Mono, kOther1M43Mono);
  explicit CUsb3AfeCcd1M43Mono(const CameraOpen& how) : CUsb3AfeCcd1M43Group(kInfo, how, kCcd) {}
};

constexpr MemberInfo info_1m43() {
  MemberInfo info = k1M43.info;
  info.wb = {348, 256, 393};
  info.matrix = &kMatrixAfeCcd1M43;
  return info;
}
class CUsb3AfeCcd1M43 final : public CUsb3AfeCcd1M43Group {
 public:
  static constexpr MemberInfo kInfo = uncooled(info_1m43(), {u"Usb3AfeCcd1M43", 0x1082, 0x1096}, kFlags);
  static constexpr Usb3Ccd kCcd = ccd_1m43(kSetUp1M43, kOther1M43);
  explicit CUsb3AfeCcd1M43(const CameraOpen& how) : CUsb3AfeCcd1M43Group(kInfo, how, kCcd) {}
};

// ---- 1938 x 1460

constexpr CcdReg kSetUp2M8[] = {{0x0000, 20}, {0x0138, 0xA2D05}};
constexpr CcdReg kPart2M8[] = {{0x0560, 0x300801}, {0x0561, 0x1100000}, {0x0562, 0x893E},    {0x0563, 0xA000},
                               {0x0564, 0x3800D},  {0x0565, 0xA36515},  {0x0566, 0x3FFFFFF}, {0x0567, 0x4F3},
                               {0x0568, 0x2002},   {0x0569, 0x0},       {0x056A, 0x38001},   {0x056B, 0x1FFF, 0x056F}};
constexpr CcdReg kWide2M8[] = {{0x0560, 0x300801}, {0x0561, 0x1100000}, {0x0562, 0x893E},        {0x0563, 0xA000},
                               {0x0564, 0x4600D},  {0x0565, 0x9E64EF},  {0x0566, 0x3FFFFFF},     {0x0567, 0x4F3},
                               {0x0568, 0x2002},   {0x0569, 0x0},       {0x056A, 0x1FFF, 0x056F}};
constexpr Usb3Ccd ccd_2m8() {
  Usb3Ccd ccd = ccd_boards(k2M8.ccd, {0x0674, kSetUp2M8});
  ccd.modes[0] = {kFull2M8, 24, 1601};
  ccd.modes[1] = {kPart2M8, 85, 1387};
  ccd.modes[2] = {kWide2M8, 154, 1267};
  ccd.second_copy = 1;
  return ccd;
}

class CUsb3AfeCcd2M8Mono final : public CUsb3CcdGroup {
 public:
  static constexpr MemberInfo kInfo = uncooled(k2M8.info, {u"Usb3AfeCcd2M8Mono", 0x1085, 0x1099}, kMono);
  static constexpr Usb3Ccd kCcd = ccd_2m8();
  explicit CUsb3AfeCcd2M8Mono(const CameraOpen& how) : CUsb3CcdGroup(kInfo, how, kCcd) {}
};
class CUsb3AfeCcd2M8 final : public CUsb3CcdGroup {
 public:
  static constexpr MemberInfo kInfo = uncooled(k2M8.info, {u"Usb3AfeCcd2M8", 0x4004, 0x4005}, kFlags);
  explicit CUsb3AfeCcd2M8(const CameraOpen& how) : CUsb3CcdGroup(kInfo, how, CUsb3AfeCcd2M8Mono::kCcd) {}
};

// ---- 2748 x 2200

constexpr CcdReg kSetUp6M0[] = {{0x0000, 20}, {0x0138, 0xA2504}}, kOther6M0[] = {{0x0000, 20}, {0x0138, 0xA2F07}};

class CUsb3AfeCcd6M0Mono final : public CUsb3CcdGroup {
 public:
  static constexpr MemberInfo kInfo = uncooled(k6M0Mono.info, {u"Usb3AfeCcd6M0Mono", 0x1089, 0x109D}, kMono);
  static constexpr Usb3Ccd kCcd = ccd_boards(k6M0Mono.ccd, {0x0694, kOther6M0}, {0x0695, kOther6M0});
  explicit CUsb3AfeCcd6M0Mono(const CameraOpen& how) : CUsb3CcdGroup(kInfo, how, kCcd) {}
};
class CUsb3AfeCcd6M0 final : public CUsb3CcdGroup {
 public:
  static constexpr MemberInfo kInfo = uncooled(k6M0.info, {u"Usb3AfeCcd6M0", 0x2106, 0x2107}, kFlags);
  static constexpr Usb3Ccd kCcd = ccd_boards(k6M0.ccd, {0x0694, kSetUp6M0}, {0x0695, kOther6M0});
  explicit CUsb3AfeCcd6M0(const CameraOpen& how) : CUsb3CcdGroup(kInfo, how, kCcd) {}
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb3AfeCcd1M43Mono>, ZentrixImpl<CUsb3AfeCcd1M43>,
                                    ZentrixImpl<CUsb3AfeCcd2M8Mono>,  ZentrixImpl<CUsb3AfeCcd2M8>,
                                    ZentrixImpl<CUsb3AfeCcd6M0Mono>,  ZentrixImpl<CUsb3AfeCcd6M0>};

}  // namespace

std::span<const ModelMember> usb3afeccd_members() {
  return kMembers;
}
