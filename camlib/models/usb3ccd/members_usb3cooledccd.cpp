#include "camlib/models/member_list.h"
#include "camlib/models/usb3ccd/ccd_sizes.h"

namespace {

constexpr uint32_t kFlags = ZENTRIX_FLAG_PROGRESSIVE | ZENTRIX_FLAG_USB3 | ZENTRIX_FLAG_TEC | ZENTRIX_FLAG_TEC_ONOFF |
                            ZENTRIX_FLAG_FAN | ZENTRIX_FLAG_GETTEMPERATURE | ZENTRIX_FLAG_BITDEPTH14 |
                            ZENTRIX_FLAG_TRIGGER | ZENTRIX_FLAG_NO_LOAD_WATCHER;
constexpr uint32_t kMono = kFlags | ZENTRIX_FLAG_MONO;

constexpr MemberInfo cooled(MemberInfo info, const CcdName& name, uint32_t flags) {
  info.fan_max = 4;
  return ccd_info(info, name, flags);
}

// ---- 1376 x 1040

constexpr CcdReg kSetUp1M43[] = {{0x0138, 0xA3B11}, {0x0000, 20}};

class CUsb3CooledCcd1M43Mono final : public CUsb3CooledCcdGroup {
 public:
  static constexpr MemberInfo kInfo = cooled(k1M43.info, {u"Usb3CooledCcd1M43Mono", 0x101C, 0x1030}, kMono);
  static constexpr Usb3Ccd kCcd = ccd_boards(k1M43.ccd, {0x0825, kSetUp1M43});
  explicit CUsb3CooledCcd1M43Mono(const CameraOpen& how) : CUsb3CooledCcdGroup(kInfo, how, kCcd) {}
};

constexpr MemberInfo info_1m43() {
  MemberInfo info = k1M43.info;
  info.wb = {349, 256, 395};
  info.matrix = &kMatrixCooledCcd1M43;
  return info;
}
class CUsb3CooledCcd1M43 final : public CUsb3CooledCcdGroup {
 public:
  static constexpr MemberInfo kInfo = cooled(info_1m43(), {u"Usb3CooledCcd1M43", 0x101B, 0x102F}, kFlags);
  explicit CUsb3CooledCcd1M43(const CameraOpen& how) : CUsb3CooledCcdGroup(kInfo, how, CUsb3CooledCcd1M43Mono::kCcd) {}
};

// ---- 1360 x 1024. A camera of this model has one of two kinds of boards. Each kind needs its own register table.

constexpr CcdReg kSetUp[] = {{0x0000, 20}};
constexpr CcdReg kBoard0[] = {{0x001C, 0xFF8000},
                              {0x0138, 0xA2A03},
                              {0x04C0, 0x3},
                              {0x04C3, 0x0},
                              {0x04C4, 0x6FE},
                              {0x04C5, 0x0},
                              {0x04C6, 0xB68009},
                              {0x04C7, 0x0, 0x04C9},
                              {0x04CA, 0xDFC000},
                              {0x04CB, 0x2001},
                              {0x04CC, 0x2001},
                              {0x04CD, 0x1FFF},
                              {0x04CE, 0x0},
                              {0x04CF, 0x1FFF},
                              {0x04D0, 0x0},
                              {0x04D1, 0x1FFF},
                              {0x04D2, 0x0},
                              {0x04D3, 0x3FFFFFF, 0x04D6},
                              {0x04D9, 0x3FFFFFF, 0x04DE},
                              {0x04DF, 0x0, 0x04E1},
                              {0x04E2, 0x5000F},
                              {0x050A, 0x5000F},
                              {0x04E3, 0x33C010},
                              {0x04E4, 0x0, 0x04E7},
                              {0x0560, 0x20},
                              {0x0561, 0x0},
                              {0x0562, 0x6FE},
                              {0x0563, 0xA000},
                              {0x0564, 0x3FFE006},
                              {0x0565, 0x3FFFFFF},
                              {0x0566, 0x3FFFFFF},
                              {0x0567, 0x83DFFF},
                              {0x0568, 0xA005},
                              {0x0569, 0xF9FFFF},
                              {0x056A, 0x1FFF, 0x056F}};
constexpr CcdReg kBoard1[] = {{0x04E2, 0x5000F},   {0x050A, 0x5000F},       {0x04E3, 0x33C010}, {0x0560, 0x401},
                              {0x0561, 0x0},       {0x0562, 0x6FE},         {0x0563, 0xE001},   {0x0564, 0x8},
                              {0x0565, 0x3FFFFFF}, {0x0566, 0x3FFFFFF},     {0x0567, 0x83E000}, {0x0568, 0x2007},
                              {0x0569, 0x0},       {0x056A, 0x1FFF, 0x056F}};
constexpr CcdLineReg kLines1M39[] = {{0x003A, 8192, 0x312038}, {0x04D7, 8192, 0x312038}, {0x04D8, 1, 0x1402151},
                                     {0x04FF, 8192, 0x312038}, {0x0500, 1, 0x1402151},   {0x054F, 8192, 0x312038},
                                     {0x0550, 1, 0x1402151}};

class CUsb3CooledCcd1M39 final : public CUsb3CooledCcdGroup {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3CooledCcd1M39",
      .product = {0x4020},
      .product_usb2 = {0x4021},
      .flags = kFlags,
      .max_speed = 1,
      .speed = 1,
      .previews = 1,
      .rows = 1,
      .raw_bits = 14,
      .fan_max = 4,
      .curve_allowed = true,
      .high_by_default = true,
      .size = {{{1360, 1024, 1, 1, 2, 15}}},
      .pitch = 6.45f,
      .transfer = 0x55000,
      .max_frame = 2789024,
      .exposure = {60, 3600000000, 100000},
      .gain = {100, 4700, 100},
      .wb = {317, 256, 384},
      .matrix = &kMatrixCcd1M39,
      .grab = {.packet = 0x55000, .extra = 4},
  };
  static constexpr Usb3Ccd kCcd{
      .echo = 0xFFFA,
      .code = 0x0285,
      .boards = {{0x0285, kSetUp, kBoard0}, {0x1285, kSetUp, kBoard1}},
      .modes = {{{}, 30, 1055}},
      .first_clock = 430,
      .line = 1790,
      .speeds = {{900, 900, 900}, {0, 0, 900}},
      .line_registers = kLines1M39,
      .clocks = 30,
      .gain = 1.2,
      .nearest = true,
  };
  explicit CUsb3CooledCcd1M39(const CameraOpen& how) : CUsb3CooledCcdGroup(kInfo, how, kCcd) {}
};

// ---- 1938 x 1460

constexpr CcdReg kSetUp2M8[] = {{0x0000, 20}, {0x0138, 0xA2505}};
constexpr auto part_2m8(uint32_t rows) {
  return std::to_array<CcdReg>({{0x051B, 0xF807C, 0x051C},
                                {0x0543, 0xD2069, 0x0544},
                                {0x0560, 0x300801},
                                {0x0561, 0x1100000},
                                {0x0562, 0x893E},
                                {0x0563, 0xA000},
                                {0x0564, 0x3800D},
                                {0x0565, rows},
                                {0x0566, 0x3FFFFFF},
                                {0x0567, 0x9E6000},
                                {0x0568, 0x2002},
                                {0x0569, 0x0},
                                {0x056A, 0x1FFF, 0x056F}});
}
constexpr auto kPart2M8 = part_2m8(0xA36515), kPart2M8Mono = part_2m8(0xA5E529);
constexpr CcdReg kWide2M8[] = {{0x051B, 0x1700B8, 0x051C}, {0x0543, 0x60030, 0x0544}, {0x0560, 0x300801},
                               {0x0561, 0x1100000},        {0x0562, 0x893E},          {0x0563, 0xA000},
                               {0x0564, 0x4600D},          {0x0565, 0x9E64EF},        {0x0566, 0x3FFFFFF},
                               {0x0567, 0x9E6000},         {0x0568, 0x2002},          {0x0569, 0x0},
                               {0x056A, 0x1FFF, 0x056F}};
constexpr Usb3Ccd ccd_2m8(const Usb3Ccd::Mode& part) {
  Usb3Ccd ccd = ccd_boards(k2M8.ccd, {0x0674, kSetUp2M8});
  ccd.modes[0] = {kFull2M8, 24, 1521};
  ccd.modes[1] = part;
  ccd.modes[2] = {kWide2M8, 154, 1267};
  return ccd;
}

class CUsb3CooledCcd2M8Mono final : public CUsb3CooledCcdGroup {
 public:
  static constexpr MemberInfo kInfo = cooled(k2M8.info, {u"Usb3CooledCcd2M8Mono", 0x1016, 0x102A}, kMono);
  static constexpr Usb3Ccd kCcd = ccd_2m8({kPart2M8Mono, 105, 1327});
  explicit CUsb3CooledCcd2M8Mono(const CameraOpen& how) : CUsb3CooledCcdGroup(kInfo, how, kCcd) {}
};
class CUsb3CooledCcd2M8 final : public CUsb3CooledCcdGroup {
 public:
  static constexpr MemberInfo kInfo = cooled(k2M8.info, {u"Usb3CooledCcd2M8", 0x1015, 0x1029}, kFlags);
  static constexpr Usb3Ccd kCcd = ccd_2m8({kPart2M8, 85, 1307});
  explicit CUsb3CooledCcd2M8(const CameraOpen& how) : CUsb3CooledCcdGroup(kInfo, how, kCcd) {}
};

// ---- 2748 x 2200

constexpr CcdReg kSetUp6M0Mono[] = {{0x0000, 20}, {0x0138, 0xA2003}};
constexpr CcdReg kSetUp6M0[] = {{0x0000, 20}, {0x0138, 0xA2504}};

class CUsb3CooledCcd6M0Mono final : public CUsb3CooledCcdGroup {
 public:
  static constexpr MemberInfo kInfo = cooled(k6M0Mono.info, {u"Usb3CooledCcd6M0Mono", 0x1012, 0x1026}, kMono);
  static constexpr Usb3Ccd kCcd = ccd_boards(k6M0Mono.ccd, {0x0694, kSetUp6M0Mono});
  explicit CUsb3CooledCcd6M0Mono(const CameraOpen& how) : CUsb3CooledCcdGroup(kInfo, how, kCcd) {}
};
class CUsb3CooledCcd6M0 final : public CUsb3CooledCcdGroup {
 public:
  static constexpr MemberInfo kInfo = cooled(k6M0.info, {u"Usb3CooledCcd6M0", 0x400A, 0x400B}, kFlags);
  static constexpr Usb3Ccd kCcd = ccd_boards(k6M0.ccd, {0x0694, kSetUp6M0});
  explicit CUsb3CooledCcd6M0(const CameraOpen& how) : CUsb3CooledCcdGroup(kInfo, how, kCcd) {}
};

constexpr ModelMember kMembers[] = {
    ZentrixImpl<CUsb3CooledCcd1M43Mono>, ZentrixImpl<CUsb3CooledCcd1M39>, ZentrixImpl<CUsb3CooledCcd1M43>,
    ZentrixImpl<CUsb3CooledCcd2M8Mono>,  ZentrixImpl<CUsb3CooledCcd2M8>,  ZentrixImpl<CUsb3CooledCcd6M0Mono>,
    ZentrixImpl<CUsb3CooledCcd6M0>,
};

}  // namespace

std::span<const ModelMember> usb3cooledccd_members() {
  return kMembers;
}
