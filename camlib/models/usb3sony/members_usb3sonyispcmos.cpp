// Cameras whose FPGA contains an image processor. This processor balances the colours.
#include "camlib/models/colour_matrices.h"
#include "camlib/models/member_list.h"
#include "camlib/models/usb3sony/sensors.h"

namespace {

struct Sizes {
  std::array<ResolutionEntry, 3> size;
  uint8_t previews, stills;
  float pitch;
  uint32_t max_frame;
};
struct Colours {
  std::array<uint16_t, 3> wb;
  const ColorMatrix* matrix;
};
constexpr Colours kColours5M0{{448, 256, 493}, &kMatrixUsb3SonyIsp5M0};

constexpr MemberInfo member(const char16_t* name, std::array<uint16_t, 2> products, uint32_t flags, const Sizes& sizes,
                            uint32_t least_exposure, const Colours& colours) {
  return {
      .name = name,
      .product = {products[0]},
      .product_usb2 = {products[1]},
      .flags = flags | ZENTRIX_FLAG_MAINS | ZENTRIX_FLAG_USB3 | ZENTRIX_FLAG_BITDEPTH12 | ZENTRIX_FLAG_ISP |
               ZENTRIX_FLAG_NO_LOAD_WATCHER,
      .max_speed = 2,
      .speed = 2,
      .previews = sizes.previews,
      .stills = sizes.stills,
      .first_index = 0,
      .rows = sizes.previews,
      .raw_bits = 12,
      .curve_allowed = true,
      .size = sizes.size,
      .pitch = sizes.pitch,
      .transfer = 0x80000,
      .max_frame = sizes.max_frame,
      .exposure = {least_exposure, 15000000, 10000},
      .gain = {100, 5000, 100},
      .wb = colours.wb,
      .matrix = colours.matrix,
      .grab = {.packet = 0x80000, .extra = 52},
  };
}

class CUsb3SonyIspCmos3M1 final : public CUsb3SonyIsp3M1 {
 public:
  static constexpr MemberInfo kInfo =
      member(u"Usb3SonyIspCmos3M1", {0x113A, 0x113B}, ZENTRIX_FLAG_ROI,
             {{{{2048, 1536, 1, 1, 3, 50}, {1920, 1080, 1, 1, 3, 50}}}, 2, 0, 2.5f, 6296576}, 244,
             {{454, 256, 450}, &kMatrixUsb3Sony3M1});
  static constexpr SonySpeed kSpeeds[] = {
      {{{both(540), both(660)}}, {{both(2700), both(2640)}}},
      {{{both(390), both(510)}}, {{both(1950), both(2040)}}},
      {{{both(330), both(420)}}, {{both(1650), both(1680)}}},
  };
  static constexpr SonyMember kMember{
      .identity = 0x123A, .late = true, .region = {8, 4, 400, 320, true}, .speeds = kSpeeds};
  explicit CUsb3SonyIspCmos3M1(const CameraOpen& how) : CUsb3SonyIsp3M1(kInfo, how, kMember) {}
};

class CUsb3SonyIspCmos5M0 final : public CUsb3Sony5M0 {
 public:
  static constexpr MemberInfo kInfo =
      member(u"Usb3SonyIspCmos5M0", {0x111C, 0x111D}, ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_GETTEMPERATURE,
             {{{{2448, 2048, 1, 1, 1, 30}, {1216, 1024, 2, 1, 1, 60}}}, 2, 2, 3.45f, 10032928}, 20, kColours5M0);
  static constexpr SonySpeed kSpeeds[] = {
      {{{{656, 912}, both(720)}}, {{doubled(3850), doubled(1925)}}},
      {{{{456, 616}, both(480)}}, {{doubled(2560), doubled(1280)}}},
      {{{{328, 456}, both(360)}}, {{{1890, 3850}, doubled(945)}}},
  };
  static constexpr SonyMember kMember{
      .identity = 0x250A, .late = true, .region = {8, 4, 272, 64, true}, .speeds = kSpeeds};
  explicit CUsb3SonyIspCmos5M0(const CameraOpen& how) : CUsb3Sony5M0(kInfo, how, kMember, kIsp) {}
};

class CUsb3SonyIspCmos5M0Rev2 final : public CUsb3Sony5M0 {
 public:
  static constexpr MemberInfo kInfo =
      member(u"Usb3SonyIspCmos5M0Rev2", {0x114C, 0x114D}, ZENTRIX_FLAG_ROI | ZENTRIX_FLAG_GETTEMPERATURE,
             {{{{2448, 2048, 1, 1, 1, 30}, {1224, 1024, 2, 1, 1, 60}}}, 2, 2, 3.45f, 10032928}, 20, kColours5M0);
  static constexpr SonyMember kMember{
      .identity = 0x264A, .late = true, .region = {8, 4, 272, 64, true}, .speeds = kSpeeds5M0Rev2};
  explicit CUsb3SonyIspCmos5M0Rev2(const CameraOpen& how) : CUsb3Sony5M0(kInfo, how, kMember, kIspRev2) {}
};

class CUsb3SonyIspCmos6M3 final : public CUsb3SonyIsp6M3 {
 public:
  static constexpr MemberInfo kInfo =
      member(u"Usb3SonyIspCmos6M3", {0x111A, 0x111B}, ZENTRIX_FLAG_ROI,
             {{{{3072, 2048, 1, 1, 3, 30}, {1536, 1024, 2, 1, 3, 30}}}, 2, 2, 2.4f, 12590080}, 244,
             {{516, 256, 418}, &kMatrixUsb3Sony6M3});
  static constexpr SonySpeed kSpeeds[] = {
      {{{{960, 1200}, both(720)}}, {{doubled(5760), doubled(1440)}}},
      {{{{720, 900}, both(480)}}, {{doubled(3880), doubled(1000)}}},
      {{{{480, 600}, both(360)}}, {{doubled(2880), doubled(720)}}},
  };
  static constexpr SonyMember kMember{.identity = 0x230B, .late = true, .region = {8, 2, 360, 320}, .speeds = kSpeeds};
  explicit CUsb3SonyIspCmos6M3(const CameraOpen& how) : CUsb3SonyIsp6M3(kInfo, how, kMember) {}
};

class CUsb3SonyIspCmos12M0 final : public CUsb3SonyIsp12M0 {
 public:
  static constexpr MemberInfo kInfo = [] {
    MemberInfo info = member(u"Usb3SonyIspCmos12M0", {0x1134, 0x1135}, 0,
                             {{{{4000, 3000, 1, 1, 3, 7}, {2048, 1080, 2, 1, 3, 30}}}, 2, 2, 1.85f, 24009024}, 244,
                             {{518, 256, 410}, &kMatrixUsb3Sony12M0});
    info.max_speed = 3;
    return info;
  }();
  static constexpr SonySpeed kSpeeds[] = {
      {{{doubled(1260), both(720)}}, {{doubled(10800), doubled(2400)}}},
      {{{doubled(860), both(560)}}, {{doubled(8800), doubled(2000)}}},
      {{{doubled(660), both(460)}}, {{doubled(6600), doubled(1600)}}},
      {{{doubled(530), both(360)}}, {{doubled(5400), doubled(1200)}}},
  };
  static constexpr SonyMember kMember{.identity = 0x226A, .late = true, .speeds = kSpeeds};
  explicit CUsb3SonyIspCmos12M0(const CameraOpen& how) : CUsb3SonyIsp12M0(kInfo, how, kMember) {}
};

class CUsb3SonyIspCmos19M8 final : public CUsb3SonyIsp19M8 {
 public:
  static constexpr MemberInfo kInfo = member(
      u"Usb3SonyIspCmos19M8", {0x1122, 0x1123}, 0,
      {{{{5440, 3648, 1, 1, 0, 15}, {2736, 1824, 2, 1, 0, 50}, {1824, 1216, 3, 1, 0, 60}}}, 3, 3, 2.4f, 39702144}, 264,
      {{502, 256, 436}, &kMatrixUsb3SonyIsp19M8});
  static constexpr SonySpeed kSpeeds[] = {
      {{{doubled(1480), {520, 860}, both(400)}}, {{doubled(14716), doubled(3696), doubled(1632)}}},
      {{{doubled(1000), {340, 580}, both(300)}}, {{doubled(9934), doubled(2494), doubled(1100)}}},
      {{{doubled(850), {280, 500}, {210, 260}}}, {{doubled(7358), doubled(1848), doubled(816)}}},
  };
  static constexpr SonyMember kMember{.identity = 0x183A, .late = true, .speeds = kSpeeds};
  explicit CUsb3SonyIspCmos19M8(const CameraOpen& how) : CUsb3SonyIsp19M8(kInfo, how, kMember) {}
};

constexpr ModelMember kMembers[] = {
    ZentrixImpl<CUsb3SonyIspCmos3M1>, ZentrixImpl<CUsb3SonyIspCmos5M0>,  ZentrixImpl<CUsb3SonyIspCmos5M0Rev2>,
    ZentrixImpl<CUsb3SonyIspCmos6M3>, ZentrixImpl<CUsb3SonyIspCmos12M0>, ZentrixImpl<CUsb3SonyIspCmos19M8>,
};

}  // namespace

std::span<const ModelMember> usb3sonyispcmos_members() {
  return kMembers;
}
