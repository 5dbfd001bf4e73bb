// USB2 cameras with an FPGA and a CMOS sensor. The FPGA's registers are written with request 0x0D, the sensor's with
// 0x0B.
#include "camlib/sim/fpga_board.h"

namespace {

constexpr SimFpga kFpga{.extra = 0};
class Board : public FpgaBoard {
 public:
  explicit Board(const SimSensor* sensor) : FpgaBoard(*sensor, kFpga, kRequestWriteOld, kRequestWrite, 0x8200) {}
};

constexpr SimSensor k1M2{
    .phase = 1,
    .identity = {{0x3382, 0x5700}},
    .reset = 0x3003,
    .standby = 0x3000,
    .mode = {0x3006, false, {0, 34, 51}},
    .modes = {{1280, 960, 56.95, 1}, {640, 480, 56.95 / 4, 1, 8, 13}, {640, 480, 56.95 / 2, 1, 8, 13}},
    .crop = {0x303C, 0x3038, 12, 8},
    .shutter = 0x3020,
    .gain = 0x3014,
    .factor = factor_tenth_db,
};
constexpr SimSensor k2M1{
    .phase = 1,
    .identity = {{0x301E, 0xB200}},
    .reset = 0x3003,
    .standby = 0x3000,
    .modes = {{1920, 1080, 66.5, 1}},
    .crop = {0x3040, 0x303C, 12, 8},
    .shutter = 0x3020,
    .gain = 0x3014,
    .factor = factor_third_db,
};
constexpr SimSensor k3M1{
    .phase = 1,
    .identity = {{0x3016, 0x0900}},
    .reset = 0x3003,
    .standby = 0x3000,
    .mode = {0x3007, false, {64, 16, -1}},
    .modes = {{2048, 1536, 64, 4}, {1920, 1080, 48, 4, 2, 21}},
    .crop = {0x303C, 0x3038, 8, 8},
    .shutter = 0x301E,
    .gain = 0x3014,
    .factor = factor_tenth_db,
};
constexpr SimSensor k5M3{
    .phase = 1,
    .identity = {{0x3011, 0x1000}},
    .reset = 0x3009,
    .standby = 0x3000,
    .mode = {0x300D, false, {5, 0, -1}},
    .modes = {{3072, 1728, 128, 4, 1, 19}, {1280, 720, 128, 4, 1, 15}},
    .shutter = 0x3034,
    .gain = 0x301F,
    .factor = factor_offset_db,
};

constexpr SimModel kModels[] = {
    {u"Usb2FpgaCmos1M2", make_board<Board, &k1M2>},
    {u"Usb2FpgaCmos2M1", make_board<Board, &k2M1>},
    {u"Usb2FpgaCmos3M1", make_board<Board, &k3M1>},
    {u"Usb2FpgaCmos5M3", make_board<Board, &k5M3>},
};

}  // namespace

std::span<const SimModel> usb2fpgacmos_boards() {
  return kModels;
}
