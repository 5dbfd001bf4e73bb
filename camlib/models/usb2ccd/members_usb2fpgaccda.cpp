#include "camlib/models/colour_matrices.h"
#include "camlib/models/member_list.h"
#include "camlib/models/usb2ccd/ccd.h"

namespace {

// Register tables of the front ends. Registers that a table doesn't name keep the front end's own values.
constexpr Reg kTable[] = {{0x10, 1},    {kPause, 16}, {0x30, 0},    {0x16, 1},
                          {kPause, 30}, {0x15, 1},    {kPause, 48}, {0x11, 1}};
constexpr Reg kTable1M39[] = {{0x10, 1},    {kPause, 16}, {0x30, 0},    {0x37, 42}, {0x16, 1},
                              {kPause, 30}, {0x15, 1},    {kPause, 48}, {0x11, 1}};
constexpr Reg kTable4M9[] = {{0x10, 1},    {kPause, 48}, {0x30, 0},    {0x16, 1},
                             {kPause, 30}, {0x15, 1},    {kPause, 48}, {0x11, 1}};
constexpr Reg kTable5M0[] = {{0x10, 1},    {kPause, 16}, {0x30, 0},    {0x37, 36}, {0x16, 1},
                             {kPause, 30}, {0x15, 1},    {kPause, 48}, {0x20, 0},  {0x11, 1}};
constexpr Reg kBinned5M0[] = {{0x10, 1}, {kPause, 16}, {0x30, 0}, {0x16, 1}, {kPause, 30},
                              {0x15, 1}, {kPause, 48}, {0x20, 0}, {0x11, 1}};

class CUsb2FpgaCcdA1M39 final : public CUsb2CcdGroup {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb2FpgaCcdA1M39",
      .product = {0x8148},
      .flags = ZENTRIX_FLAG_PROGRESSIVE,
      .max_speed = 1,
      .speed = 1,
      .previews = 1,
      .rows = 1,
      .curve_allowed = true,
      .size = {{{1360, 1024, 1, 1, 1, 12}}},
      .pitch = 4.65f,
      .transfer = 0x55000,
      .max_frame = 1394512,
      .exposure = {127, 60000000, 110000},
      .gain = {100, 500, 100},
      .wb = {337, 221, 311},
      .matrix = &kMatrixUsb2CcdA1M39,
      .tone = &kToneCcd,
      .grab = {.rows_per_packet = 256},
  };
  static constexpr Usb2Ccd kCcd{
      .modes = {{.table = kTable1M39, .frame = 1054, .first_clock = 474, .line = 1834, .q = 30}},
      .gain = 773,
      .standard_gain_code = 335,
      .slow_0x37 = 34,
  };
  explicit CUsb2FpgaCcdA1M39(const CameraOpen& how) : CUsb2CcdGroup(kInfo, how, kCcd) {}
};

class CUsb2FpgaCcdA1M9 final : public CUsb2CcdGroup {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb2FpgaCcdA1M9",
      .product = {0x8206},
      .flags = ZENTRIX_FLAG_PROGRESSIVE,
      .max_speed = 1,
      .speed = 1,
      .previews = 1,
      .rows = 1,
      .curve_allowed = true,
      .size = {{{1600, 1200, 1, 1, 0, 10}}},
      .pitch = 4.4f,
      .transfer = 0x64000,
      .max_frame = 1922112,
      .exposure = {135, 60000000, 100000},
      .gain = {100, 500, 100},
      .wb = {360, 220, 278},
      .matrix = &kMatrixUsb2CcdA1M9,
      .tone = &kToneCcd,
      .grab = {.rows_per_packet = 256},
  };
  static constexpr Usb2Ccd kCcd{
      .modes = {{.table = kTable, .frame = 1228, .first_clock = 358, .line = 1958, .q = 28}},
      .gain = 561,
      .standard_gain_code = 256,
  };
  explicit CUsb2FpgaCcdA1M9(const CameraOpen& how) : CUsb2CcdGroup(kInfo, how, kCcd) {}
};

// ---- Sensors that are read in fields

class CUsb2FpgaCcdA3M1 final : public CUsb2CcdGroup {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb2FpgaCcdA3M1",
      .product = {0x8316},
      .flags = ZENTRIX_FLAG_FIELDS,
      .max_speed = 1,
      .speed = 1,
      .previews = 2,
      .stills = 1,
      .rows = 2,
      .curve_allowed = true,
      .size = {{{2048, 1536, 1, 1, 0, 6}, {640, 480, 3, 1, 0, 41, 2048, 240}}},
      .pitch = 3.45f,
      .transfer = 0x80000,
      .max_frame = 3316224,
      .exposure = {200, 60000000, 50000},
      .gain = {100, 500, 100},
      .wb = {368, 256, 371},
      .matrix = &kMatrixUsb2CcdA3M1,
      .tone = &kToneCcd,
      .grab = {.rows_per_packet = 256},
  };
  static constexpr Usb2Ccd kCcd{
      .modes = {{.table = kTable,
                 .frame = 818,
                 .first_clock = 260,
                 .line = 2308,
                 .q = 50,
                 .fields = 2,
                 .exposed_line = 2288},
                {.table = kTable, .frame = 252, .first_clock = 252, .line = 2300, .q = 12}},
      .gain = 495,
      .standard_gain_code = 225,
      .brighter_binned = true,
  };
  explicit CUsb2FpgaCcdA3M1(const CameraOpen& how) : CUsb2CcdGroup(kInfo, how, kCcd) {}
};

class CUsb2FpgaCcdA4M9 final : public CUsb2CcdGroup {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb2FpgaCcdA4M9",
      .product = {0x8506},
      .flags = ZENTRIX_FLAG_FIELDS,
      .max_speed = 1,
      .speed = 1,
      .previews = 2,
      .stills = 1,
      .rows = 2,
      .curve_allowed = true,
      .size = {{{2560, 1920, 1, 1, 0, 5}, {1280, 960, 2, 1, 3, 9, 2560, 960}}},
      .pitch = 3.4f,
      .transfer = 0x50000,
      .max_frame = 5000192,
      .exposure = {203, 60000000, 50000},
      .gain = {100, 500, 100},
      .wb = {379, 256, 343},
      .matrix = &kMatrixUsb2CcdA4M9,
      .tone = &kToneCcd,
      .grab = {.rows_per_packet = 128},
  };
  static constexpr Usb2Ccd kCcd{
      .modes = {{.table = kTable4M9, .frame = 1040, .first_clock = 366, .line = 2926, .q = 80, .fields = 2},
                {.table = kTable, .frame = 1023, .first_clock = 366, .line = 2926, .q = 63}},
      .gain = 495,
      .standard_gain_code = 273,
  };
  explicit CUsb2FpgaCcdA4M9(const CameraOpen& how) : CUsb2CcdGroup(kInfo, how, kCcd) {}
};

class CUsb2FpgaCcdA5M0 final : public CUsb2CcdGroup {
 public:
  static constexpr MemberInfo kInfo{
      .name = u"Usb2FpgaCcdA5M0",
      .product = {0x8516},
      .flags = ZENTRIX_FLAG_FIELDS,
      .max_speed = 1,
      .speed = 1,
      .previews = 2,
      .stills = 1,
      .rows = 2,
      .curve_allowed = true,
      .size = {{{2592, 1944, 1, 1, 2, 5}, {560, 420, 4, 1, 2, 30, 2240, 210}}},
      .pitch = 2.775f,
      .transfer = 0x51000,
      .max_frame = 5213024,
      .exposure = {212, 60000000, 50000},
      .gain = {100, 500, 100},
      .wb = {397, 256, 371},
      .matrix = &kMatrixUsb2CcdA5M0,
      .tone = &kToneCcd,
      .grab = {.rows_per_packet = 128},
  };
  static constexpr Usb2Ccd kCcd{
      .modes = {{.table = kTable5M0, .frame = 729, .first_clock = 480, .line = 3072, .q = 81, .fields = 3},
                {.table = kBinned5M0, .frame = 219, .first_clock = 1080, .line = 3672, .q = 9, .next_line = 3320}},
      .gain = 495,
      .standard_gain_code = 225,
      .slow_0x37 = 32,
  };
  explicit CUsb2FpgaCcdA5M0(const CameraOpen& how) : CUsb2CcdGroup(kInfo, how, kCcd) {}
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb2FpgaCcdA1M39>, ZentrixImpl<CUsb2FpgaCcdA1M9>,
                                    ZentrixImpl<CUsb2FpgaCcdA3M1>, ZentrixImpl<CUsb2FpgaCcdA4M9>,
                                    ZentrixImpl<CUsb2FpgaCcdA5M0>};

}  // namespace

std::span<const ModelMember> usb2fpgaccda_members() {
  return kMembers;
}
