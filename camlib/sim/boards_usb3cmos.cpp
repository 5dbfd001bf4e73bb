// USB3 cameras whose controller writes the sensor's registers, with request 0x0B.
#include <algorithm>
#include <cmath>

#include "camlib/models/gain_codes.h"
#include "camlib/sim/fpga_board.h"

namespace {

// Returns the number of bytes behind the picture: controllers from revision 3 on send one byte.
constexpr uint32_t extra_byte(const SimBoard& board) {
  return board.revision > 2;
}

// The sensor of 2048 x 1534 pixels.
class Sensor3M1 : public SimBoard {
 public:
  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    const int increment = reg(0x30A2), step = (increment + 1) / 2;
    if ((reg(0x301A) & 4) == 0 || step == 0 || reg(0x30A6) != increment) return {};
    SimFrame f;
    f.width = f.full_width = (reg(0x3008) - reg(0x3004) + increment) / step;
    f.height = f.full_height = (reg(0x3006) - reg(0x3002) + increment) / step;
    f.row = step - 1;
    f.extra = extra_byte(*this);
    f.line_us = reg(0x300C) * 3.0 / reg(0x3030);
    f.exposure_us = reg(0x3012) * f.line_us;
    uint32_t percent = 100;  // becomes the least gain whose code the register 0x3060 holds
    while (percent < 300 && gain_usb3_3m1(percent) != reg(0x3060)) percent++;
    f.gain = percent / 100.0;
    return f;
  }
};

// The sensor of 2560 x 1922 pixels.
class Sensor4M9 : public SimBoard {
 public:
  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    if (reg(13) != 0 || reg(16) != 0x53 || reg(34) != reg(35)) return {};
    const int step = (reg(34) & 0xF) + 1, binned = reg(34) >> 4 != 0;
    SimFrame f;
    f.width = f.full_width = (reg(4) + 1) / step;
    f.height = f.full_height = (reg(3) + 1) / step;
    f.phase = 1;
    f.row = step == 1 ? 0 : 2 * (step / 2) - binned;
    f.extra = extra_byte(*this);
    f.line_us = (f.width + 2 * reg(5)) / (1.5 * (reg(17) >> 8));
    f.exposure_us = (reg(8) << 16 | reg(9)) * f.line_us;
    f.gain = (reg(43) & 0xFF) / 12.0;
    return f;
  }
};

// A sensor of 8 megapixels or more. An FPGA, if the camera has one, cuts off columns on the right and rows at the top.
// `full` has the sizes after that.
struct LargeUsb3Sensor {
  int identity, phase;
  int full[3][2];  // width and height of each mode
};
constexpr LargeUsb3Sensor k8M5{0x2C00, 0, {{3328, 2548}, {1664, 1272}}};
constexpr LargeUsb3Sensor k9M8{0x2C00, 0, {{3584, 2746}, {1792, 1372}, {896, 680}}};
constexpr LargeUsb3Sensor k13M5{0x2E00, 0, {{4096, 3286}, {2048, 1644}, {1024, 822}}};
constexpr LargeUsb3Sensor k18M1{0x0050, 0, {{4912, 3684}, {2456, 1842}, {1228, 922}}};

double gain_of(int code) {
  return (code & 0x7F) * (1 << (code >> 7 & 1)) * (1 << (code >> 8 & 1)) * (code >> 12) / 105.0;
}
// Returns the gain of a code. full is true at the sensor's full size.
double gain_18m1_of(int code, bool full) {
  const int stage = code & 0x7F, times = stage == 9 ? 100 : stage == 10 ? 200 : stage == 14 ? 300 : 400;
  return ((code >> 7) * times / 64.0 * (full ? 1 : 2) - 30) / 110;
}

class LargeUsb3Board : public SimBoard {
 public:
  explicit LargeUsb3Board(const LargeUsb3Sensor* sensor) : sensor_(*sensor) {}

  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    const bool cuts = &sensor_ == &k18M1 || variant != 0;
    const int increment = reg(0x3040) & 7, step = (increment + 1) / 2, mode = step / 2;
    if (reg(0x0100) == 0 || step == 0) return {};
    const auto& [width, height] = sensor_.full[mode];
    const int columns = cuts ? 4 : 0, rows = &sensor_ == &k18M1 ? 2 : 0, out_width = reg(0x034C),
              out_height = reg(0x034E);
    if (reg(0x0348) - reg(0x0344) + increment != (out_width - columns) * step + columns) return {};
    if (reg(0x034A) - reg(0x0346) + increment != (out_height - rows) * step + rows) return {};
    if (cuts && (static_cast<int>(r(kRequestWriteOld, 0)) + 3) * 4 != out_width) return {};
    if (rows && static_cast<int>(r(kRequestWriteOld, 1)) != out_height - rows) return {};
    SimFrame f;
    f.width = f.full_width = out_width - columns;
    f.height = f.full_height = std::min(out_height - rows, height);
    if (f.width != width) return {};
    f.extra = static_cast<uint32_t>((out_height - rows - f.height) * width) + extra_byte(*this);
    if (&sensor_ == &k13M5) f.extra = 0;
    if (&sensor_ == &k18M1) f.extra = 4;
    f.phase = sensor_.phase;
    const bool binned = reg(0x3040) & 0xC00;
    f.row = mode == 0 ? 0 : 2 * mode - binned;
    const double clocks = &sensor_ == &k13M5   ? variant ? 99 : 95.83
                          : &sensor_ == &k18M1 ? variant ? 420 / reg(0x0302) : 210
                                               : reg(0x0306) * 1.25;
    f.line_us = reg(0x300C) / clocks;
    f.exposure_us = reg(0x3012) * f.line_us;
    f.gain = &sensor_ == &k18M1 ? gain_18m1_of(reg(0x305E), mode == 0) : gain_of(reg(0x3056));
    return f;
  }
  void written(SimRegisters& r, uint8_t request, uint16_t number) override {
    if (request != kRequestWrite) return;
    if (number == 0x0103) r.clear(request);
    if (number == 0x301A) r.set(request, 0x0100, r(request, number) & 4 ? 0x100 : 0);
    // 0x0342 is another number of the register 0x300C.
    if (number == 0x0342) r.set(request, 0x300C, r(request, number));
  }
  uint32_t identity(uint8_t request, uint16_t number) const override {
    if (request != kRequestWrite) return 0;
    return number == 0        ? static_cast<uint32_t>(sensor_.identity)
           : number == 0x3064 ? (variant ? 0 : 0x2000)
           : number == 0x30B2 ? 380  // the reading of the sensor's thermometer at 39.2 degrees Celsius
                              : 0;
  }

 private:
  const LargeUsb3Sensor& sensor_;
};

// The camera of 4912 x 3684 pixels with an image processor in the FPGA. The sensor's registers are written through this
// FPGA.
class Isp18M1Board : public FpgaBoard {
 public:
  Isp18M1Board() : FpgaBoard(kNoSensor, kFpga, kRequestWrite, kRequestWriteOld, 0xA200) {}

  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWriteOld, number)); };
    const auto fpga = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    const int increment = reg(0x3040) & 7, step = (increment + 1) / 2, mode = step / 2;
    if ((reg(0x301A) & 4) == 0 || step == 0 || fpga(0x2000) != mode) return {};
    SimFrame f;
    f.width = fpga(0xA200) * 4;
    f.height = fpga(0xA400);
    if (reg(0x034C) != f.width + 4 || reg(0x034E) != f.height + 8) return {};
    if (reg(0x0348) - reg(0x0344) + increment != reg(0x034C) * step) return {};
    if (reg(0x034A) - reg(0x0346) + increment != reg(0x034E) * step) return {};
    f.full_width = k18M1.full[mode][0];
    f.full_height = k18M1.full[mode][1];
    f.left = f.full_width - f.width - reg(0x0344) / step;
    f.top = reg(0x0346) / step;
    f.phase = 3;
    f.depth = fpga(0x0200) ? 12 : 8;
    f.extra = 52;
    const bool binned = reg(0x3040) & 0x800;
    f.row = mode == 0 ? 0 : 2 * mode - binned;
    f.line_us = reg(0x300C) / (reg(0x0304) == 24 ? 267 / 4.0 : 267);
    f.exposure_us = reg(0x3012) * f.line_us;
    f.gain = gain_18m1_of(reg(0x305E), mode == 0);
    f.look = look();
    return f;
  }
  void written(SimRegisters& r, uint8_t request, uint16_t number) override {
    if (request == kRequestWriteOld && number == 0x0103) r.clear(request);
    if (request == kRequestWriteOld && number == 0x0342) r.set(request, 0x300C, r(request, number));
    FpgaBoard::written(r, request, number);
  }
  uint32_t identity(uint8_t request, uint16_t number) const override {
    if (request != kRequestRead32) return FpgaBoard::identity(request, number);
    return number == 0 ? 0x0050u << 16 : number == 0x3064 ? 0x2000u << 16 : number == 0x30B2 ? 380u << 16 : 0;
  }

 private:
  static constexpr SimSensor kNoSensor{.standby = 0, .shutter = 0, .gain = 0, .factor = nullptr};
  static constexpr SimFpga kFpga{.identity = 0x1820, .version = 3, .extra = 52, .isp = true};
};

// The camera of 4632 x 3488 pixels. Each register of the sensor is written through the FPGA, in two writes.
class Sensor16M2 : public SimBoard {
 public:
  SimFrame frame(const SimRegisters& r) const override {
    const auto fpga = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    const auto sensor = [&](uint16_t number) { return fpga(0x1000 + number); };
    constexpr int kFull[3][2] = {{4632, 3488}, {2320, 1740}, {1536, 1160}}, kLight[] = {1, 2, 9};
    const int mode = fpga(0x2000);
    if (fpga(0x0A00) != 1 || mode > 2 || fpga(0x1200) != mode + 2 || sensor(0x04) != (mode ? 0x83 : 0x87)) return {};
    SimFrame f;
    f.width = f.full_width = kFull[mode][0];
    f.height = f.full_height = kFull[mode][1];
    f.cut_out_of(kFull[0][0], kFull[0][1]);
    f.phase = 2;
    f.depth = fpga(0x0200) ? 12 : 8;
    f.extra = 4;
    f.row = mode;
    f.light = kLight[mode];
    f.line_us = fpga(0x8000) / 53.539;
    f.exposure_us = (fpga(0x4000) * 65536.0 + fpga(0x5000) - sensor(0x64)) * f.line_us;
    f.gain = std::pow(10, ((sensor(0x61) & 0x1FF) - 256) * 0.09375 / 20) / 1.15;
    return f;
  }
  uint32_t identity(uint8_t request, uint16_t number) const override {
    return request != kRequestRead ? 0 : number == 0xFFFF ? 0x1200 : number == 0xFEFF ? 0x0102 : 0;
  }
};

constexpr SimModel kModels[] = {
    {u"Usb3CmosB3M1", make_board<Sensor3M1>},
    {u"Usb3CmosB4M9", make_board<Sensor4M9>},
    {u"Usb3CmosB8M5", make_board<LargeUsb3Board, &k8M5>},
    {u"Usb3CmosB9M8", make_board<LargeUsb3Board, &k9M8>},
    {u"Usb3CmosB13M5", make_board<LargeUsb3Board, &k13M5>},
    {u"Usb3CmosA3M1", make_board<Sensor3M1>},
    {u"Usb3CmosA4M9", make_board<Sensor4M9>},
    {u"Usb3CmosA8M5", make_board<LargeUsb3Board, &k8M5>},
    {u"Usb3CmosA9M8", make_board<LargeUsb3Board, &k9M8>},
    {u"Usb3CmosA13M5", make_board<LargeUsb3Board, &k13M5>},
    {u"Usb3CmosA16M2", make_board<Sensor16M2>},
    {u"Usb3CmosA18M1", make_board<LargeUsb3Board, &k18M1>},
    {u"Usb3IspCmos18M1", make_board<Isp18M1Board>},
};

}  // namespace

std::span<const SimModel> usb3cmos_boards() {
  return kModels;
}
