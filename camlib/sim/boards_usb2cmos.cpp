// USB2 cameras whose controller writes the sensor's registers directly, with request 0x0B.
#include <algorithm>

#include "camlib/sim/sim_boards.h"

namespace {

class DirectBoard : public SimBoard {
 protected:
  // Sets the exposure of a frame, which lasts for `lines` lines. Each line takes `clocks` cycles of a clock with this
  // many megahertz.
  static void expose(SimFrame& f, int lines, double clocks, double megahertz) {
    f.line_us = clocks / megahertz;
    f.exposure_us = lines * f.line_us;
  }
  // Returns the number of the way in which the sensor is read, for SimFrame::row: 0 for the full size, and then two
  // numbers for each smaller size, the first for binning and the second for skipping.
  static int readout_row(int mode, bool binned) { return mode == 0 ? 0 : 2 * mode - binned; }
};

// The sensor of 640 x 480 pixels.
class Sensor0M3 : public DirectBoard {
 public:
  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    if (reg(13) != 0 || reg(7) != 0x3002) return {};
    const int mode = reg(32) == 0x1018;
    SimFrame f{.width = 640 >> mode, .height = 480 >> mode, .full_width = 640 >> mode, .full_height = 480 >> mode};
    f.row = mode;
    expose(f, reg(9), (mode ? 564 : 884) * (2 + reg(10)), 24);
    const int code = reg(43);
    f.gain = (code < 128 ? code * 2.5 : code < 384 ? (code - 128) * 5 : (code - 384) * 10) / 100;
    return f;
  }
  uint32_t identity(uint8_t request, uint16_t number) const override {
    return request == kRequestWrite && number == 0 ? 0x8243 : 0;
  }
};

// The sensor of 1280 x 1024 pixels. It has its own requests for writing registers and for setting the speed.
class Sensor1M3 : public DirectBoard {
 public:
  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(0x13, number)); };
    if (reg(13) != 8 || reg(3) != 1024 || reg(4) != 1280) return {};
    const int mode = reg(0x20) == 48 ? 2 : reg(0x20) == 12;
    SimFrame f{.width = 1280 >> mode, .height = 1024 >> mode, .full_width = 1280 >> mode, .full_height = 1024 >> mode};
    f.row = mode;
    expose(f, reg(9), (f.width + reg(5) + 8) * (r(kRequestRead, 0) == 3 ? 1 : 2), 24);
    const int code = reg(43);
    f.gain = (code < 128 ? code : code < 384 ? (code - 128) * 2 : (code - 384) * 4) / 44.0;
    return f;
  }
};

// The sensor of 1280 x 960 pixels.
class SensorE1M2 : public DirectBoard {
 public:
  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    if ((reg(0x301A) & 4) == 0) return {};
    const int mode = reg(0x3032) == 2, last = mode ? -1 : 1;
    SimFrame f{.full_width = 1280 >> mode, .full_height = 960 >> mode};
    f.left = reg(0x3004) >> mode;
    f.top = reg(0x3002) >> mode;
    f.width = ((reg(0x3008) + last) >> mode) - f.left;
    f.height = ((reg(0x3006) + last) >> mode) - f.top;
    f.row = mode;
    expose(f, reg(0x3012), reg(0x300C), 24.0 * reg(0x3030) / (reg(0x302E) * reg(0x302C) * reg(0x302A)));
    f.gain = (1 << (reg(0x30B0) >> 4 & 3)) * (reg(0x3EE4) & 0x100 ? 1.25 : 1);
    return f;
  }
  uint32_t identity(uint8_t request, uint16_t number) const override {
    return request == kRequestWrite && number == 0x3000 ? 0x2402 : 0;
  }
};

// The sensor of 2048 x 1536 pixels, or a part of it.
struct SensorPart {
  int column, row;
  int full[3][2];  // width and height of each mode
};
constexpr SensorPart k3M1{0, 0, {{2048, 1536}, {1024, 768}, {680, 510}}}, k1M9{224, 168, {{1600, 1200}, {800, 600}}};
class Sensor3M1 : public DirectBoard {
 public:
  explicit Sensor3M1(const SensorPart* part, bool triggers = false) : part_(*part), triggers_(triggers) {}

  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    if (reg(13) != 0) return {};  // the sensor is held in reset
    const int mode = std::min(reg(34) & 0xF, 2), k = mode + 1;
    constexpr int kFirst[3][2] = {{20, 32}, {20, 32}, {22, 36}};
    constexpr int kOverhead[3] = {369, 695, 1013}, kShortest[3] = {647, 1305, 1947};
    SimFrame f;
    f.width = (reg(4) + 1) / k;
    f.height = (reg(3) + 1) / k;
    f.left = (reg(2) - kFirst[mode][1] - part_.column) / k;
    f.top = (reg(1) - kFirst[mode][0] - part_.row) / k;
    f.full_width = part_.full[mode][0];
    f.full_height = part_.full[mode][1];
    f.cut_out_of(part_.full[0][0], part_.full[0][1]);
    f.row = mode;
    const int line = std::max(kShortest[mode], f.width + reg(5) + kOverhead[mode]);
    expose(f, reg(9), line * (1 << (reg(10) & 3)), 48);
    const int code = reg(43) & 0xFF;
    f.gain = (code & 64 ? (code & 63) * 2 : code) * 100 / 1500.0;
    return f;
  }
  std::optional<int> triggered(const SimRegisters& r, uint8_t, uint16_t number) const override {
    if (waits_for_trigger(r) && number == 11 && r(kRequestWrite, 11) == 1 && r(kRequestWrite, 7) == 2) return 1;
    return {};
  }
  bool waits_for_trigger(const SimRegisters& r) const override { return triggers_ && r(kRequestWrite, 30) == 0x8740; }

 private:
  const SensorPart& part_;
  const bool triggers_;
};

// The sensor of 2592 x 1944 pixels. Register 5 holds the blanking time of a line. For one model the library sometimes
// writes 468 there, but computes the exposure with 450. So `counted` takes the place of 468.
class Sensor5M0 : public DirectBoard {
 public:
  explicit Sensor5M0(int counted) : counted_(counted) {}

  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    if (reg(13) != 0 || reg(16) != 0x53 || reg(34) != reg(35)) return {};
    const int step = (reg(34) & 0xF) + 1, mode = step / 2;
    constexpr int kFull[3][2] = {{2592, 1944}, {1280, 960}, {640, 480}};
    SimFrame f;
    f.width = (reg(4) + 1) / step;
    f.height = (reg(3) + 1) / step;
    f.left = (reg(2) - (mode ? 32 : 16)) / step;
    f.top = (reg(1) - (mode ? 66 : 54)) / step;
    f.full_width = kFull[mode][0];
    f.full_height = kFull[mode][1];
    f.cut_out_of(kFull[0][0], kFull[0][1]);
    f.row = readout_row(mode, reg(34) >> 4);
    const int blank = reg(5) == 468 ? counted_ : reg(5);
    expose(f, reg(8) << 16 | reg(9), f.width + 2 * blank, 24.0 * (reg(17) >> 8) / (2 * (reg(18) + 1)));
    const int code = reg(43) & 0xFF;
    f.gain = (code & 64 ? (code & 63) * 2 : code) / 12.0;
    return f;
  }

 private:
  const int counted_;
};

// The values of a sensor of 8 megapixels or more.
struct LargeSensor {
  int identity;
  int first[3][2];  // column and row at which the full picture begins, for each mode
  int full[3][2];   // width and height of each mode
};
constexpr LargeSensor k8M0{0x2C00, {{232, 158}, {156, 104}, {96, 54}}, {{3264, 2448}, {1600, 1200}, {800, 600}}};
constexpr LargeSensor k9M1{0x2C00, {{120, 74}, {84, 48}, {60, 28}}, {{3488, 2616}, {1744, 1308}, {872, 654}}};
constexpr LargeSensor k9M8{0x2C00, {{72, 8}, {80, 16}, {80, 12}}, {{3584, 2748}, {1792, 1374}, {896, 684}}};
constexpr LargeSensor k13M5{0x2E00, {{288, 32}, {288, 32}, {288, 32}}, {{4096, 3288}, {2048, 1644}, {1024, 822}}};

class LargeBoard : public DirectBoard {
 public:
  explicit LargeBoard(const LargeSensor* sensor) : sensor_(*sensor) {}

  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    if (reg(0x0100) == 0) return {};
    // The second revision's controller cuts off four columns, and its clock is twice as fast.
    const bool second = variant != 0;
    const int increment = reg(0x3040) & 7, step = (increment + 1) / 2, mode = step / 2;
    const int columns = reg(0x0348) - reg(0x0344) + increment, rows = reg(0x034A) - reg(0x0346) + increment;
    const int cut = second ? 4 : 0;
    if (columns - cut != (reg(0x034C) - cut) * step || rows != reg(0x034E) * step) return {};
    if (second && static_cast<int>(r(kRequestResolutionMode, 0)) != mode) return {};
    SimFrame f;
    f.width = reg(0x034C) - cut;
    f.height = reg(0x034E);
    f.left = (reg(0x0344) - sensor_.first[mode][0] + (second ? 2 : 0)) / step;
    f.top = (reg(0x0346) - sensor_.first[mode][1]) / step;
    f.full_width = sensor_.full[mode][0];
    f.full_height = sensor_.full[mode][1];
    f.cut_out_of(sensor_.full[0][0], sensor_.full[0][1]);
    const bool binned = reg(0x3040) & 0xC00, twice = binned && sensor_.identity == 0x2C00;
    f.row = readout_row(mode, binned);
    const double megahertz = 24.0 * reg(0x0306) / (reg(0x0300) * reg(0x0302) * reg(0x0304)) * (second ? 2 : 1);
    expose(f, reg(0x3012), reg(0x300C) * (twice ? 2 : 1), megahertz);
    const int code = reg(0x3056);
    f.gain = (code & 0x7F) * (1 << (code >> 7 & 1)) * (1 << (code >> 8 & 1)) * (code >> 12) / 105.0;
    return f;
  }
  void written(SimRegisters& r, uint8_t request, uint16_t number) override {
    if (number == 0x0103) r.clear(request);
    if (number == 0x301A) r.set(request, 0x0100, r(request, number) & 4 ? 0x100 : 0);
  }
  uint32_t identity(uint8_t request, uint16_t number) const override {
    return request == kRequestWrite && number == 0 ? static_cast<uint32_t>(sensor_.identity) : 0;
  }

 private:
  const LargeSensor& sensor_;
};

constexpr SimModel kModels[] = {
    {u"Usb2CmosF3M1", make_board<Sensor3M1, &k3M1>},  {u"Usb2CmosF3M1Rev2", make_board<Sensor3M1, &k3M1, true>},
    {u"Usb2CmosB3M1", make_board<Sensor3M1, &k3M1>},  {u"Usb2CmosB5M0", make_board<Sensor5M0, 468>},
    {u"Usb2CmosB8M0", make_board<LargeBoard, &k8M0>}, {u"Usb2CmosB9M1", make_board<LargeBoard, &k9M1>},
    {u"Usb2CmosB9M8", make_board<LargeBoard, &k9M8>}, {u"Usb2CmosB13M5", make_board<LargeBoard, &k13M5>},
    {u"Usb2CmosC9M8", make_board<LargeBoard, &k9M8>}, {u"Usb2CmosC3M1", make_board<Sensor3M1, &k3M1>},
    {u"Usb2CmosC5M0", make_board<Sensor5M0, 450>},    {u"Usb2CmosA0M3", make_board<Sensor0M3>},
    {u"Usb2CmosA1M3", make_board<Sensor1M3>},         {u"Usb2CmosA1M9", make_board<Sensor3M1, &k1M9>},
    {u"Usb2CmosA3M1", make_board<Sensor3M1, &k3M1>},  {u"Usb2CmosA5M0", make_board<Sensor5M0, 468>},
    {u"Usb2CmosA8M0", make_board<LargeBoard, &k8M0>}, {u"Usb2CmosA9M1", make_board<LargeBoard, &k9M1>},
    {u"Usb2CmosA9M8", make_board<LargeBoard, &k9M8>}, {u"Usb2CmosA13M5", make_board<LargeBoard, &k13M5>},
    {u"Usb2CmosD9M8", make_board<LargeBoard, &k9M8>}, {u"Usb2CmosE1M2", make_board<SensorE1M2>},
    {u"Usb2CmosE5M0", make_board<Sensor5M0, 468>},
};

}  // namespace

std::span<const SimModel> usb2cmos_boards() {
  return kModels;
}
