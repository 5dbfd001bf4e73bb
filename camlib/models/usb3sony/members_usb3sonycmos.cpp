#include "camlib/models/colour_matrices.h"
#include "camlib/models/member_list.h"
#include "camlib/models/usb3sony/sensors.h"

namespace {

constexpr uint32_t kFlags = ZENTRIX_FLAG_MAINS | ZENTRIX_FLAG_USB3 | ZENTRIX_FLAG_NO_LOAD_WATCHER;
constexpr uint32_t k12 = kFlags | ZENTRIX_FLAG_BITDEPTH12, k14 = kFlags | ZENTRIX_FLAG_BITDEPTH14;

class CUsb3SonyCmos1M2 final : public CUsb3Sony1M2 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3SonyCmos1M2",
      .product = {0x110D},
      .product_usb2 = {0x110E},
      .flags = k12 | ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_BINSKIP,
      .max_speed = 2,
      .speed = 2,
      .previews = 2,
      .stills = 0,
      .first_index = 0,
      .rows = 3,
      .raw_bits = 12,
      .curve_allowed = true,
      .size = {{{1280, 960, 1, 1, 1, 60}, {640, 480, 2, 1, 1, 60}}},
      .pitch = 3.75f,
      .transfer = 0x40000,
      .max_frame = 2461184,
      .exposure = {105, 15000000, 10000},
      .gain = {100, 30000, 100},
      .wb = {457, 256, 457},
      .matrix = &kMatrixUsb3Sony1M2,
      .grab = {.packet = 0x40000, .extra = 4},
  };
  static constexpr SonyMember kMember{.region = {4, 2, 320, 120}};
  explicit CUsb3SonyCmos1M2(const CameraOpen& how) : CUsb3Sony1M2(kInfo, how, kMember) {}
};

class CUsb3SonyCmos2M3Mono final : public CUsb3Sony2M3Mono {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3SonyCmos2M3Mono",
      .product = {0x1144},
      .product_usb2 = {0x1145},
      .flags = k12 | ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_MONO,
      .max_speed = 2,
      .speed = 2,
      .previews = 1,
      .stills = 0,
      .first_index = 0,
      .rows = 1,
      .raw_bits = 12,
      .size = {{{1920, 1200, 1, 1, 0, 60}}},
      .pitch = 5.86f,
      .transfer = 0x80000,
      .max_frame = 4612864,
      .exposure = {25, 60000000, 10000},
      .gain = {100, 5000, 100},
      .grab = {.packet = 0x80000, .extra = 4},
  };
  static constexpr SonyMember kMember{.identity = 0x230B, .region = {8, 2, 208, 64}};
  explicit CUsb3SonyCmos2M3Mono(const CameraOpen& how) : CUsb3Sony2M3Mono(kInfo, how, kMember) {}
};

class CUsb3SonyCmos2M3 final : public CUsb3Sony2M3 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3SonyCmos2M3",
      .product = {0x3723},
      .product_usb2 = {0x4723},
      .flags = k12,
      .max_speed = 2,
      .speed = 1,
      .previews = 2,
      .stills = 2,
      .first_index = 0,
      .rows = 2,
      .raw_bits = 12,
      .curve_allowed = true,
      .size = {{{1920, 1200, 1, 1, 3, 30}, {960, 600, 2, 1, 3, 65}}},
      .pitch = 3.75f,
      .transfer = 0x3C000,
      .max_frame = 4612864,
      .exposure = {244, 2000000, 94000},
      .gain = {100, 5000, 100},
      .wb = {425, 256, 433},
      .matrix = &kMatrixUsb3Sony2M3,
      .pulse = false,
      .grab = {.packet = 0x3C000, .extra = 4},
  };
  static constexpr SonySpeed kSpeeds[] = {
      {{{{4500, 5250}, both(5400)}}, {{doubled(9500), {7750, 15000}}}},
      {{{{3750, 4500}, both(4500)}}, {{doubled(8500), doubled(5250)}}},
      {{{{3120, 3750}, both(3600)}}, {{doubled(7500), doubled(3750)}}},
  };
  static constexpr SonyMember kMember{.speeds = kSpeeds};
  explicit CUsb3SonyCmos2M3(const CameraOpen& how) : CUsb3Sony2M3(kInfo, how, kMember) {}
};

class CUsb3SonyCmos2M3Alt final : public CUsb3Sony2M3Alt {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3SonyCmos2M3Alt",
      .product = {0x4006},
      .product_usb2 = {0x4007},
      .flags = k12,
      .max_speed = 2,
      .speed = 1,
      .previews = 1,
      .stills = 0,
      .first_index = 0,
      .rows = 1,
      .raw_bits = 12,
      .curve_allowed = true,
      .size = {{{1920, 1200, 1, 1, 2, 30}}},
      .pitch = 5.86f,
      .transfer = 0x3C000,
      .max_frame = 4612864,
      .exposure = {244, 2000000, 94000},
      .gain = {100, 5000, 100},
      .wb = {523, 256, 415},
      .matrix = &kMatrixUsb3Sony2M3Alt,
      .grab = {.rows_per_packet = 128, .extra = 4},
  };
  static constexpr SonySpeed kSpeeds[] = {
      {{{both(1000)}}, {{doubled(2000)}}},
      {{{both(760)}}, {{doubled(1520)}}},
      {{{both(620)}}, {{doubled(1240)}}},
  };
  static constexpr SonyMember kMember{.identity = 0x230B, .speeds = kSpeeds};
  explicit CUsb3SonyCmos2M3Alt(const CameraOpen& how) : CUsb3Sony2M3Alt(kInfo, how, kMember) {}
};

class CUsb3SonyCmos3M1 final : public CUsb3Sony3M1 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3SonyCmos3M1",
      .product = {0x4008},
      .product_usb2 = {0x4009},
      .flags = k14,
      .max_speed = 2,
      .speed = 2,
      .previews = 2,
      .stills = 0,
      .first_index = 0,
      .rows = 2,
      .raw_bits = 14,
      .curve_allowed = true,
      .size = {{{2048, 1536, 1, 1, 3, 25}, {1920, 1080, 1, 1, 3, 30}}},
      .pitch = 2.5f,
      .transfer = 0x80000,
      .max_frame = 6296576,
      .exposure = {244, 2000000, 94000},
      .gain = {100, 5000, 100},
      .wb = {454, 256, 450},
      .matrix = &kMatrixUsb3Sony3M1,
      .grab = {.rows_per_packet = 256, .extra = 4},
  };
  static constexpr SonySpeed kSpeeds[] = {
      {{{both(3360), both(3360)}}, {{both(13440), both(13440)}}},
      {{{both(2240), both(2240)}}, {{both(8960), both(8960)}}},
      {{{both(1120), both(1120)}}, {{doubled(4480), doubled(4480)}}},
  };
  static constexpr SonyMember kMember{.speeds = kSpeeds};
  explicit CUsb3SonyCmos3M1(const CameraOpen& how) : CUsb3Sony3M1(kInfo, how, kMember) {}
};

class CUsb3SonyCmos5M0Mono final : public CUsb3Sony5M0 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3SonyCmos5M0Mono",
      .product = {0x10A9},
      .product_usb2 = {0x10AB},
      .flags = k12 | ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_MONO | ZENTRIX_FLAG_BINSKIP | ZENTRIX_FLAG_GETTEMPERATURE,
      .max_speed = 4,
      .speed = 4,
      .previews = 2,
      .stills = 2,
      .first_index = 0,
      .rows = 3,
      .raw_bits = 12,
      .size = {{{2448, 2048, 1, 1, 0, 15}, {1224, 1024, 2, 1, 0, 50}}},
      .pitch = 3.45f,
      .transfer = 0x80000,
      .max_frame = 10032928,
      .exposure = {100, 60000000, 10000},
      .gain = {100, 5000, 100},
      .grab = {.packet = 0x80000, .extra = 4},
  };
  static constexpr SonySpeed kSpeeds[] = {
      {{{both(1472), both(1472), both(736)}}, {{doubled(3850), doubled(3850), doubled(1925)}}},
      {{{both(1020), both(1200), both(600)}}, {{doubled(3120), doubled(3120), doubled(1560)}}},
      {{{both(736), both(980), both(490)}}, {{doubled(2560), doubled(2560), doubled(1280)}}},
      {{{both(560), both(840), both(420)}}, {{doubled(2200), doubled(2200), doubled(1100)}}},
      {{{both(450), both(736), both(368)}}, {{{1890, 3850}, {1890, 3850}, doubled(945)}}},
  };
  static constexpr SonyMember kMember{.identity = 0x250A, .region = {8, 4, 272, 64}, .speeds = kSpeeds};
  explicit CUsb3SonyCmos5M0Mono(const CameraOpen& how) : CUsb3Sony5M0(kInfo, how, kMember, kMono) {}
};

class CUsb3SonyCmos5M0MonoRev2 final : public CUsb3Sony5M0 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3SonyCmos5M0MonoRev2",
      .product = {0x1172},
      .product_usb2 = {0x1173},
      .flags = k12 | ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_MONO | ZENTRIX_FLAG_GETTEMPERATURE,
      .max_speed = 2,
      .speed = 2,
      .previews = 2,
      .stills = 2,
      .first_index = 0,
      .rows = 2,
      .raw_bits = 12,
      .size = {{{2448, 2048, 1, 1, 0, 30}, {1224, 1024, 2, 1, 0, 60}}},
      .pitch = 3.45f,
      .transfer = 0x80000,
      .max_frame = 10032928,
      .exposure = {20, 15000000, 10000},
      .gain = {100, 5000, 100},
      .grab = {.packet = 0x80000, .extra = 4},
  };
  static constexpr SonyMember kMember{
      .identity = 0x264A, .late = true, .region = {8, 4, 272, 64, true}, .speeds = kSpeeds5M0Rev2};
  explicit CUsb3SonyCmos5M0MonoRev2(const CameraOpen& how) : CUsb3Sony5M0(kInfo, how, kMember, kRev2) {}
};

constexpr MemberInfo kInfo6M3{
    .name = u"Usb3SonyCmos6M3",
    .product = {0x4000},
    .product_usb2 = {0x4001},
    .flags = k14,
    .max_speed = 2,
    .speed = 2,
    .previews = 2,
    .stills = 2,
    .first_index = 0,
    .rows = 2,
    .raw_bits = 14,
    .curve_allowed = true,
    .size = {{{3072, 2048, 1, 1, 3, 15}, {1536, 1024, 2, 1, 3, 25}}},
    .pitch = 2.4f,
    .transfer = 0xC0000,
    .max_frame = 12590080,
    .exposure = {244, 2000000, 94000},
    .gain = {100, 5000, 100},
    .wb = {516, 256, 418},
    .matrix = &kMatrixUsb3Sony6M3,
    .grab = {.rows_per_packet = 256, .extra = 4},
};

class CUsb3SonyCmos6M3 final : public CUsb3Sony6M3 {
 public:
  static constexpr const MemberInfo& kInfo = kInfo6M3;
  static constexpr SonySpeed kSpeeds[] = {
      {{{{3360, 4200}, both(1680)}}, {{doubled(11760), doubled(3360)}}},
      {{{{2520, 3360}, both(1260)}}, {{doubled(8820), doubled(2520)}}},
      {{{{1680, 2520}, both(840)}}, {{doubled(5880), doubled(1680)}}},
  };
  static constexpr SonyMember kMember{.speeds = kSpeeds};
  explicit CUsb3SonyCmos6M3(const CameraOpen& how) : CUsb3Sony6M3(kInfo, how, kMember) {}
};

class CUsb3SonyCmos6M3Mono final : public CUsb3Sony6M3 {
 public:
  static constexpr MemberInfo kInfo = [] {
    MemberInfo info = kInfo6M3;
    info.name = u"Usb3SonyCmos6M3Mono";
    info.product = {0x10F8};
    info.product_usb2 = {0x10F9};
    info.flags |= ZENTRIX_FLAG_MONO;
    info.curve_allowed = false;
    info.wb = {};
    info.matrix = nullptr;
    return info;
  }();
  static constexpr SonySpeed kSpeeds[] = {
      {{{{1680, 2044}, both(840)}}, {{doubled(11760), doubled(3360)}}},
      {{{{1106, 1400}, both(560)}}, {{doubled(8820), doubled(2520)}}},
      {{{{840, 1022}, both(420)}}, {{doubled(5880), doubled(1680)}}},
  };
  static constexpr SonyMember kMember{.speeds = kSpeeds};
  explicit CUsb3SonyCmos6M3Mono(const CameraOpen& how) : CUsb3Sony6M3(kInfo, how, kMember) {}
};

class CUsb3SonyCmos12M0 final : public CUsb3Sony12M0 {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb3SonyCmos12M0",
      .product = {0x4002},
      .product_usb2 = {0x4003},
      .flags = k12,
      .max_speed = 2,
      .speed = 2,
      .previews = 2,
      .stills = 2,
      .first_index = 0,
      .rows = 2,
      .raw_bits = 12,
      .curve_allowed = true,
      .size = {{{4000, 3000, 1, 1, 3, 7}, {2048, 1080, 2, 1, 3, 30}}},
      .pitch = 1.85f,
      .transfer = 0x7D000,
      .max_frame = 24009024,
      .exposure = {244, 2000000, 94000},
      .gain = {100, 5000, 100},
      .wb = {518, 256, 410},
      .matrix = &kMatrixUsb3Sony12M0,
      .grab = {.rows_per_packet = 128, .extra = 4, .still_twice = true},
  };
  static constexpr SonySpeed kSpeeds[] = {
      {{{both(2160), both(720)}}, {{doubled(5000), doubled(1360)}}},
      {{{both(1400), both(460)}}, {{doubled(3500), doubled(960)}}},
      {{{both(1080), both(360)}}, {{doubled(2500), doubled(680)}}},
  };
  static constexpr SonyMember kMember{.identity = 0x1200, .speeds = kSpeeds};
  explicit CUsb3SonyCmos12M0(const CameraOpen& how) : CUsb3Sony12M0(kInfo, how, kMember) {}
};

constexpr ModelMember kMembers[] = {
    ZentrixImpl<CUsb3SonyCmos1M2>,         ZentrixImpl<CUsb3SonyCmos2M3Mono>, ZentrixImpl<CUsb3SonyCmos2M3>,
    ZentrixImpl<CUsb3SonyCmos2M3Alt>,      ZentrixImpl<CUsb3SonyCmos3M1>,     ZentrixImpl<CUsb3SonyCmos5M0Mono>,
    ZentrixImpl<CUsb3SonyCmos5M0MonoRev2>, ZentrixImpl<CUsb3SonyCmos6M3Mono>, ZentrixImpl<CUsb3SonyCmos6M3>,
    ZentrixImpl<CUsb3SonyCmos12M0>,
};

}  // namespace

std::span<const ModelMember> usb3sonycmos_members() {
  return kMembers;
}
