// The records of the sensors. Each model adds its name, ids, flags and frame rates to the record of its sensor.
#pragma once
#include "camlib/include/izentrix.h"
#include "camlib/models/colour_matrices.h"

inline constexpr MemberInfo kRecord0M3{
    .max_speed = 2,
    .speed = 2,
    .previews = 2,
    .rows = 2,
    .curve_allowed = true,
    .size = {{{640, 480, 1}, {320, 240, 2}}},
    .pitch = 5.6f,
    .transfer = 0xF000,
    .max_frame = 308352,
    .exposure = {111, 192465, 40000},
    .gain = {100, 300, 100},
    .matrix = &kMatrix0M3,
    .tone = &kTone0M3,
};
inline constexpr MemberInfo kRecord1M3{
    .max_speed = 1,
    .speed = 1,
    .previews = 3,
    .rows = 3,
    .curve_allowed = true,
    .size = {{{1280, 1024, 1}, {640, 512, 2}, {320, 256, 4}}},
    .pitch = 3.6f,
    .transfer = 0x50000,
    .max_frame = 1312512,
    .exposure = {140, 2000000, 44000},
    .gain = {100, 300, 100},
    .matrix = &kMatrix1M3,
    .tone = &kTone1M3,
};
inline constexpr MemberInfo kRecord1M9{
    .max_speed = 5,
    .speed = 5,
    .previews = 2,
    .stills = 2,
    .rows = 2,
    .curve_allowed = true,
    .size = {{{1600, 1200, 1}, {800, 600, 2}}},
    .pitch = 3.2f,
    .transfer = 0x32000,
    .max_frame = 1922112,
    .exposure = {128, 2000000, 1280},
    .gain = {100, 300, 100},
    .wb = {115, 100, 122},
    .matrix = &kMatrixUsb2CmosF3M1,
    .tone = &kTone3M1,
    .grab = {.rows_per_packet = 128},
};
inline constexpr MemberInfo kRecord3M1{
    .max_speed = 5,
    .speed = 5,
    .previews = 3,
    .stills = 3,
    .rows = 3,
    .curve_allowed = true,
    .size = {{{2048, 1536, 1}, {1024, 768, 2}, {680, 510, 3}}},
    .pitch = 3.2f,
    .transfer = 0x40000,
    .max_frame = 3148288,
    .exposure = {244, 2000000, 94000},
    .gain = {100, 500, 100},
    .wb = {115, 100, 122},
    .matrix = &kMatrixUsb2CmosB3M1,
    .tone = &kTone3M1,
    .grab = {.rows_per_packet = 128},
};
inline constexpr MemberInfo kRecord5M0{
    .max_speed = 6,
    .speed = 6,
    .previews = 3,
    .stills = 3,
    .rows = 5,
    .curve_allowed = true,
    .size = {{{2592, 1944, 1}, {1280, 960, 2}, {640, 480, 4}}},
    .pitch = 2.2f,
    .transfer = 0x51000,
    .max_frame = 5041952,
    .exposure = {294, 2000000, 70000},
    .gain = {100, 300, 100},
    .matrix = &kMatrix5M0,
    .tone = &kTone5M0,
    .grab = {.rows_per_packet = 128},
};

constexpr MemberInfo record_8m0(std::array<ResolutionEntry, 3> size, uint32_t transfer, uint32_t max_frame,
                                uint32_t exposure) {
  return {
      .max_speed = 5,
      .speed = 5,
      .previews = 3,
      .stills = 3,
      .rows = 5,
      .curve_allowed = true,
      .size = size,
      .pitch = 1.67f,
      .transfer = transfer,
      .max_frame = max_frame,
      .exposure = {400, 2000000, exposure},
      .gain = {100, 300, 100},
      .matrix = &kMatrix8M0,
      .tone = &kTone8M0,
      .grab = {.rows_per_packet = 128},
  };
}
inline constexpr MemberInfo kRecord8M0 =
    record_8m0({{{3264, 2448, 1}, {1600, 1200, 2}, {800, 600, 4}}}, 0x66000, 7994048, 6400);
inline constexpr MemberInfo kRecord9M1 =
    record_8m0({{{3488, 2616, 1}, {1744, 1308, 2}, {872, 654, 4}}}, 0x6D000, 9128608, 6400);
inline constexpr MemberInfo kRecord9M8 =
    record_8m0({{{3584, 2748, 1}, {1792, 1374, 2}, {896, 684, 4}}}, 0x70000, 9852928, 300000);
inline constexpr MemberInfo kRecord13M5 = [] {
  MemberInfo record = record_8m0({{{4096, 3288, 1}, {2048, 1644, 2}, {1024, 822, 4}}}, 0x80000, 13472256, 85000);
  record.pitch = 1.4f;
  record.matrix = &kMatrix13M5;
  record.tone = &kTone13M5;
  return record;
}();

// Returns a sensor's record, completed with the data of one camera model. fps has the nominal frames per second for
// each size.
constexpr MemberInfo usb2cmos_member(MemberInfo record, const char16_t* name, std::array<uint16_t, 2> product,
                                     uint32_t flags, uint8_t first_index, std::array<uint16_t, 3> fps) {
  record.name = name;
  record.product = product;
  record.flags = flags | ZENTRIX_FLAG_MAINS;
  record.first_index = first_index;
  for (size_t i = 0; i < fps.size(); i++) record.size[i].fps = fps[i];
  return record;
}
