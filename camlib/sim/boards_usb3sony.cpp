// USB3 cameras with a Sony sensor. The FPGA's registers are written with request 0x0B, the sensor's with 0x26 or
// through the FPGA.
#include "camlib/sim/fpga_board.h"

namespace {

class SonyBoard : public FpgaBoard {
 public:
  SonyBoard(const SimSensor* sensor, const SimFpga* fpga)
      : FpgaBoard(*sensor, *fpga, kRequestWrite, kRequestSensorWrite, 0xA200) {}
};

constexpr SimSensor k1M2{
    .depth = 12,
    .phase = 1,
    .identity = {{0x3054, 0x67}},
    .reset = 0x3003,
    .standby = 0x3000,
    .mode = {0x3006, false, {0, 0x22, 0x33}},
    .modes = {{1280, 960, 24.61, 4}, {640, 480, 24.61 / 4, 4, 2, 12}, {640, 480, 24.61, 4, 2, 12}},
    .crop = {0x303C, 0x3038},
    .shutter = 0x3020,
    .gain = 0x3014,
    .factor = factor_tenth_db,
};
constexpr SimSensor k2M3Mono{
    .depth = 12,
    .standby = 0x0200,
    .modes = {{1920, 1200, 49.7, 1, 8}},
    .crop = {0, 0x0303},
    .shutter = 0x029A,
    .shutter_bytes = 2,
    .gain = 0x0404,
    .factor = factor_tenth_db,
};
constexpr SimSensor k2M3Alt{
    .depth = 12,
    .phase = 2,
    .standby = 0x0200,
    .modes = {{1920, 1200, 23.65}},
    .shutter = 0x029A,
    .shutter_bytes = 2,
    .gain = 0x0404,
    .factor = factor_tenth_db,
};
constexpr SimSensor k2M3{
    .depth = 12,
    .phase = 3,
    .identity = {{0x3010, 0x39}},
    .reset = 0x3003,
    .standby = 0x3000,
    .gate = false,
    .mode = {0x2000, true, {0, 1, 2}},
    .modes = {{1920, 1200, 150.5}, {960, 600, 150.5, 0, 0, 0, 4}},
    .line = 0x301B,
    .length = 0x3018,
    .shutter = 0x3020,
    .gain = 0x3014,
    .factor = factor_third_db,
};
constexpr SimSensor k3M1{
    .depth = 14,
    .phase = 3,
    .identity = {{0x3484, 0x23}, {0x3485, 0x01}},
    .reset = 0x3003,
    .standby = 0x3000,
    .gate = false,
    .mode = {0x2000, true, {0, 1, 2}},
    .modes = {{2048, 1536, 22.18 * 2.46}, {1920, 1080, 30.5 * 2.46}},
    .line = 0x301B,
    .length = 0x3018,
    .shutter = 0x301E,
    .gain = 0x3014,
    .factor = factor_tenth_db,
};
constexpr SimSensor k3M1Isp{
    .depth = 12,
    .phase = 3,
    .reset = 0x3003,
    .standby = 0x3000,
    .mode = {0x2000, true, {0, 1, 2}},
    .modes = {{2048, 1536, 27, 8}, {1920, 1080, 27 * 0.917, 8, 1, 19}},
    .crop = {0x303C, 0x3038, 0, 0, true},
    .shutter = 0x301E,
    .gain = 0x3014,
    .factor = factor_tenth_db,
};
constexpr SimSensor k5M0Mono{
    .depth = 12,
    .standby = 0x0200,
    .mode = {0x020D, false, {0, 0x12, 0x11}},
    .modes = {{2448, 2048, 24.539, 8}, {1224, 1024, 49.078, 8, 1, 14, 2}, {1224, 1024, 24.539, 8, 1, 14}},
    .crop = {0x0510, 0x0512},
    .shutter = 0x028D,
    .gain = 0x0404,
    .factor = factor_tenth_db,
};
constexpr SimSensor k5M0Isp{
    .depth = 12,
    .phase = 1,
    .standby = 0x0200,
    .mode = {0x020D, false, {0, 0x11, 2}},
    .modes = {{2448, 2048, 24.539, 8}, {1216, 1024, 24.539, 8, 2, 14}},
    .crop = {0x0510, 0x0512, 0, 0, true},
    .shutter = 0x028D,
    .gain = 0x0404,
    .factor = factor_tenth_db,
};
constexpr SimSensor rev2_5m0(int phase) {
  return {.depth = 12,
          .phase = phase,
          .standby = 0x0200,
          .mode = {0x020D, false, {0, 0x11, 2}},
          .modes = {{2448, 2048, 49.078, 4}, {1224, 1024, 49.078, 4, 1, 12}},
          .crop = {0x0510, 0x0512, 0, 0, true},
          .shutter = 0x028D,
          .gain = 0x0404,
          .factor = factor_tenth_db};
}
constexpr SimSensor k5M0MonoRev2 = rev2_5m0(-1), k5M0IspRev2 = rev2_5m0(1);
constexpr SimSensor plain_6m3(int phase) {
  return {.depth = 14,
          .phase = phase,
          .identity = {{0x3037, 0x07}},
          .reset = 0x3009,
          .standby = 0x3000,
          .gate = false,
          .mode = {0x2000, true, {0, 1, 2}},
          .modes = {{3072, 2048, 54.6}, {1536, 1024, 54.6}},
          .line = 0x302F,
          .length = 0x302C,
          .shutter = 0x3034,
          .gain = 0x301F,
          .factor = factor_offset_db};
}
constexpr SimSensor k6M3 = plain_6m3(3), k6M3Mono = plain_6m3(-1);
constexpr SimSensor k6M3Isp{
    .depth = 12,
    .phase = 3,
    .reset = 0x3009,
    .standby = 0x3000,
    .mode = {0x2000, true, {0, 1, 2}},
    .modes = {{3072, 2048, 30.857, 8}, {1536, 1024, 30.857, 8, 1, 20}},
    .crop = {0x319C, 0x31A0, 0, 0, false, 4088},
    .shutter = 0x3034,
    .gain = 0x301F,
    .factor = factor_offset_db,
};
constexpr SimSensor k12M0{
    .depth = 12,
    .phase = 3,
    .standby = 0x0000,
    .running = 4,
    .mode = {0x2000, true, {0, 1, 2}},
    .modes = {{4000, 3000, 24}, {2048, 1080, 24}},
    .shutter = 0x000B,
    .shutter_bytes = 2,
    .gain = 0x0009,
    .factor = factor_reciprocal,
};
constexpr SimSensor k12M0Isp{
    .depth = 12,
    .phase = 3,
    .standby = 0x0000,
    .running = 4,
    .mode = {0x2000, true, {0, 1, 2}},
    .modes = {{4000, 3000, 42, 10, 13, 22}, {2048, 1080, 42, 4, 15, 10}},
    .shutter = 0x000B,
    .shutter_bytes = 2,
    .gain = 0x0009,
    .factor = factor_reciprocal,
};
constexpr SimSensor k19M8{
    .depth = 12,
    .phase = 0,
    .standby = 0x0000,
    .mode = {0x2000, true, {0, 1, 2}},
    .modes = {{5440, 3648, 48, 10, 15, 41}, {2736, 1824, 48, 6, 11, 16}, {1824, 1216, 48, 4, 11, 15}},
    .shutter = 0x000B,
    .shutter_bytes = 2,
    .gain = 0x0009,
    .factor = factor_reciprocal,
};

constexpr SimFpga isp_board(uint16_t identity, uint16_t thermometer = 0) {
  return {.identity = identity, .version = 3, .thermometer = thermometer, .extra = 52, .isp = true};
}
constexpr SimFpga kSilent{}, k230B{.identity = 0x230B}, kFramed{.identity = 0x230B, .framed = true},
    k250A{.identity = 0x250A, .thermometer = 0x321E}, k264A{.identity = 0x264A, .thermometer = 0x321E},
    k1200{.identity = 0x1200}, kIsp123A = isp_board(0x123A), kIsp250A = isp_board(0x250A, 0x121E),
                               kIsp264A = isp_board(0x264A, 0x121E), kIsp230B = isp_board(0x230B),
                               kIsp226A = isp_board(0x226A), kIsp183A = isp_board(0x183A);

constexpr SimModel kModels[] = {
    {u"Usb3SonyCmos1M2", make_board<SonyBoard, &k1M2, &kSilent>},
    {u"Usb3SonyCmos2M3Mono", make_board<SonyBoard, &k2M3Mono, &kFramed>},
    {u"Usb3SonyCmos2M3", make_board<SonyBoard, &k2M3, &kSilent>},
    {u"Usb3SonyCmos2M3Alt", make_board<SonyBoard, &k2M3Alt, &k230B>},
    {u"Usb3SonyCmos3M1", make_board<SonyBoard, &k3M1, &kSilent>},
    {u"Usb3SonyCmos5M0Mono", make_board<SonyBoard, &k5M0Mono, &k250A>},
    {u"Usb3SonyCmos5M0MonoRev2", make_board<SonyBoard, &k5M0MonoRev2, &k264A>},
    {u"Usb3SonyCmos6M3Mono", make_board<SonyBoard, &k6M3Mono, &kSilent>},
    {u"Usb3SonyCmos6M3", make_board<SonyBoard, &k6M3, &kSilent>},
    {u"Usb3SonyCmos12M0", make_board<SonyBoard, &k12M0, &k1200>},
    {u"Usb3SonyIspCmos3M1", make_board<SonyBoard, &k3M1Isp, &kIsp123A>},
    {u"Usb3SonyIspCmos5M0", make_board<SonyBoard, &k5M0Isp, &kIsp250A>},
    {u"Usb3SonyIspCmos5M0Rev2", make_board<SonyBoard, &k5M0IspRev2, &kIsp264A>},
    {u"Usb3SonyIspCmos6M3", make_board<SonyBoard, &k6M3Isp, &kIsp230B>},
    {u"Usb3SonyIspCmos12M0", make_board<SonyBoard, &k12M0Isp, &kIsp226A>},
    {u"Usb3SonyIspCmos19M8", make_board<SonyBoard, &k19M8, &kIsp183A>},
};

}  // namespace

std::span<const SimModel> usb3sony_boards() {
  return kModels;
}
