// The data that all camera models with the same CCD share, ordered by the CCDs' sizes. The models add names, ids, flags
// and their other differences.
#pragma once
#include "camlib/models/colour_matrices.h"
#include "camlib/models/usb3ccd/ccd.h"

struct CcdSize {
  MemberInfo info;
  Usb3Ccd ccd;
};

// ---- 1376 x 1040

inline constexpr CcdLineReg kLines1M43[] = {
    {0x04D7, 8192, 0x31A029}, {0x04D8, 1, 0x1A02164},   {0x04FF, 8192, 0x31A029},
    {0x0500, 1, 0x1A02164},   {0x054F, 8192, 0x31A029}, {0x0550, 1, 0x1A02164},
    {0x050A, 8193, 0x356190}, {0x04E2, 8193, 0x356190}, {0x04F5, 8192, 0x1A12000}};

inline constexpr CcdSize k1M43{
    .info =
        {
            .max_speed = 2,
            .speed = 2,
            .previews = 1,
            .rows = 1,
            .raw_bits = 14,
            .curve_allowed = true,
            .high_by_default = true,
            .size = {{{1376, 1040, 1, 1, 1, 15}}},
            .pitch = 6.45f,
            .transfer = 0x80000,
            .max_frame = 2865856,
            .exposure = {60, 3600000000, 10000},
            .gain = {100, 4700, 100},
            .grab = {.packet = 0x80000, .extra = 4},
        },
    .ccd =
        {
            .echo = 0xFFF9,
            .code = 0x0825,
            .modes = {{{}, 140, 1200}},
            .first_clock = 454,
            .line = 1830,
            .speeds = {{2070, 2650, 4500}, {700, 1900, 3000}, {0, 1150, 2600}},
            .line_registers = kLines1M43,
            .clocks = 53.571,
            .gain = 1.1,
            .trigger_pause = 10,
        },
};

// ---- 1938 x 1460, and two smaller areas of that picture

inline constexpr CcdReg kFull2M8[] = {
    {0x0560, 0x1},   {0x0561, 0x100000}, {0x0562, 0x940}, {0x0563, 0xA000},        {0x0564, 0x3FFFFFF, 0x0566},
    {0x0567, 0x5F1}, {0x0568, 0x2002},   {0x0569, 0x0},   {0x056A, 0x1FFF, 0x056F}};
inline constexpr CcdLineReg kLines2M8[] = {
    {0x003A, 8192, 0x2B0000}, {0x04D7, 8192, 0x2B0000}, {0x04D8, 1, 0x1A02158},
    {0x04FF, 8192, 0x2B0000}, {0x0500, 1, 0x1A02158},   {0x04E2, 8193, 0x2EE15C},
    {0x050A, 8193, 0x2EE15C}, {0x0532, 8193, 0x2EE15C}, {0x055A, 8193, 0x2EE15C}};

inline constexpr CcdSize k2M8{
    .info =
        {
            .max_speed = 1,
            .speed = 1,
            .previews = 3,
            .rows = 3,
            .raw_bits = 14,
            .curve_allowed = true,
            .high_by_default = true,
            .size = {{{1938, 1460, 1, 1, 1, 15}, {1610, 1212, 1, 1, 1, 20}, {1930, 1092, 1, 1, 1, 25}}},
            .pitch = 4.54f,
            .transfer = 0x80000,
            .max_frame = 5663860,
            .exposure = {60, 3600000000, 100000},
            .gain = {100, 4700, 100},
            .wb = {403, 256, 442},
            .matrix = &kMatrixCcd2M8,
            .grab = {.packet = 0x80000, .extra = 4},
        },
    .ccd =
        {
            .echo = 0xFFFE,
            .code = 0x0674,
            .first_clock = 397,
            .line = 2366,
            .speeds = {{1020, 2040, 4080}, {0, 1020, 3060}},
            .line_registers = kLines2M8,
            .clocks = 53.846,
            .gain = 1.4,
        },
};

// ---- 2748 x 2200, and a part of it

inline constexpr CcdReg kFull6M0[] = {
    {0x0560, 0x1},   {0x0561, 0x100000}, {0x0562, 0xC70}, {0x0563, 0x46000},       {0x0564, 0x3FFFFFF, 0x0566},
    {0x0567, 0x8D5}, {0x0568, 0x2002},   {0x0569, 0x0},   {0x056A, 0x1FFF, 0x056F}};
inline constexpr CcdReg kUsb2Full6M0[] = {{0x0563, 0x46001}};
inline constexpr CcdReg kPart6M0Mono[] = {{0x0560, 0x300801},  {0x0561, 0x1100000},     {0x0562, 0x8C70},
                                          {0x0563, 0x4601E},   {0x0564, 0xB402B},       {0x0565, 0x9CC4D0},
                                          {0x0566, 0x3FFFFFF}, {0x0567, 0x4BB},         {0x0568, 0x2002},
                                          {0x0569, 0x0},       {0x056A, 0x1FFF, 0x056F}};
inline constexpr CcdReg kPart6M0[] = {{0x0560, 0x300801},  {0x0561, 0x1100000},     {0x0562, 0x8C70},
                                      {0x0563, 0xA001},    {0x0564, 0x7400D},       {0x0565, 0xA164F7},
                                      {0x0566, 0x3FFFFFF}, {0x0567, 0x4BB},         {0x0568, 0x2002},
                                      {0x0569, 0x0},       {0x056A, 0x1FFF, 0x056F}};
inline constexpr CcdLineReg kLines6M0[] = {{0x003A, 8192, 0x2EE000}, {0x04D7, 8192, 0x2EE000}, {0x04D8, 1, 0x1A02177},
                                           {0x04FF, 8192, 0x2EE000}, {0x0500, 1, 0x1A02177},   {0x04E2, 8193, 0x32C17B},
                                           {0x050A, 8193, 0x32C17B}};

constexpr CcdSize size_6m0(bool mono) {
  CcdSize s{
      .info =
          {
              .max_speed = 1,
              .speed = 1,
              .previews = 2,
              .rows = 2,
              .raw_bits = 14,
              .curve_allowed = true,
              .high_by_default = true,
              .size = {{{2748, 2200, 1, 1, 3, 7}, {2748, 1092, 1, 1, 3, 13}}},
              .pitch = 4.54f,
              .transfer = 0xABC00,
              .max_frame = 12097720,
              .exposure = {60, 3600000000, 100000},
              .gain = {100, 4700, 100},
              .wb = {379, 256, 408},
              .matrix = &kMatrixCcd6M0,
              .grab = {.packet = 0xABC00, .extra = 4},
          },
      .ccd =
          {
              .echo = 0xFFFB,
              .code = 0x0694,
              .modes = {{kFull6M0, 61, 2261, kUsb2Full6M0}, {kPart6M0, 140, 1301}},
              .first_clock = 436,
              .line = 3184,
              .speeds = {{800, 1450, 4900}, {0, 800, 3990}},
              .line_registers = kLines6M0,
              .clocks = 53.846,
              .gain = 1.4,
          },
  };
  if (mono) {
    s.ccd.modes[1] = {kPart6M0Mono, 119, 1211};
    s.ccd.speeds[0] = {800, 1400, 5000};
    s.ccd.speeds[1] = {0, 900, 4000};
  }
  return s;
}
inline constexpr CcdSize k6M0 = size_6m0(false), k6M0Mono = size_6m0(true);

// ---- Functions that turn the records of a CCD into those of a camera model

struct CcdName {
  const char16_t* name;
  uint16_t product, product_usb2;
};
constexpr MemberInfo ccd_info(MemberInfo info, const CcdName& name, uint32_t flags) {
  info.name = name.name;
  info.product = {name.product};
  info.product_usb2 = {name.product_usb2};
  info.flags = flags;
  if (flags & ZENTRIX_FLAG_MONO) {
    info.curve_allowed = false;
    info.wb = {};
    info.matrix = nullptr;
  }
  return info;
}
constexpr Usb3Ccd ccd_boards(Usb3Ccd ccd, const Usb3Ccd::Board& board, const Usb3Ccd::Board& other = {}) {
  ccd.boards[0] = board;
  ccd.boards[1] = other;
  return ccd;
}
