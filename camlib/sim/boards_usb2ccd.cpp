// USB2 cameras with a CCD. The front end's registers are written with request 0x08, the FPGA's with 0x0D.
#include <algorithm>
#include <cmath>

#include "camlib/sim/sim_boards.h"

namespace {

struct SimUsb2Ccd {
  struct Mode {
    int q;  // value that FPGA register 4 has in this mode
    int width, height;
    int phase = 0, fields = 1;
    int exposed_line = 0;  // number of clocks in a line, or 0 if the FPGA's line register holds it
    double light = 1;      // how many times as much light a pixel gets as at the full size
  } modes[2];
  double gain;  // amplification in the front end when the camera's gain is 1
  bool triggers = false;
};

class Usb2CcdBoard : public SimBoard {
 public:
  explicit Usb2CcdBoard(const SimUsb2Ccd* ccd) : ccd_(*ccd) {}

  SimFrame frame(const SimRegisters& r) const override {
    const auto fpga = [&](uint16_t number) { return static_cast<int>(r(kRequestWriteOld, number)); };
    const auto front_end = [&](uint16_t number) { return r(kRequestFrontEnd, number); };
    const int line = fpga(3);
    const auto mode = std::ranges::find(ccd_.modes, fpga(4), &SimUsb2Ccd::Mode::q);
    if (mode == std::end(ccd_.modes) || fpga(8) != mode->fields || front_end(0x11) != 1) return {};
    if (ccd_.triggers && fpga(13) == 0) return {};
    SimFrame f;
    f.width = f.full_width = mode->width;
    f.height = f.full_height = mode->height;
    f.phase = mode->phase;
    f.fields = mode->fields;
    f.depth = fpga(12) ? 12 : 8;
    f.row = static_cast<int>(mode - ccd_.modes);
    f.light = mode->light;
    const double clocks = front_end(0x30) && !ccd_.triggers ? 14.3182 : 28.6364;
    f.line_us = (mode->exposed_line ? mode->exposed_line : line) / clocks;
    f.exposure_us = (length_ - double(front_end(0x64) >> 12)) * f.line_us;
    f.gain = std::pow(10, (front_end(0x05) * 0.0351 + 6) / 20) / ccd_.gain;
    return f;
  }
  void written(SimRegisters& r, uint8_t request, uint16_t number) override {
    if (request == kRequestWriteOld && number == 9 && r(request, 9) == 1)
      length_ = r(request, 1) * 65536.0 + r(request, 0);
  }
  std::optional<int> triggered(const SimRegisters& r, uint8_t request, uint16_t number) const override {
    if (request == kRequestWriteOld && number == 13 && waits_for_trigger(r)) return r(request, number);
    return {};
  }
  bool waits_for_trigger(const SimRegisters& r) const override {
    return ccd_.triggers && r(kRequestWriteOld, 13) != 0xFFFF;
  }
  bool plain_old_writes() const override { return true; }

 private:
  const SimUsb2Ccd& ccd_;
  double length_ = 0;  // length of the frame in lines
};

constexpr SimUsb2Ccd kRev2{{{30, 1360, 1024, 1}}, 4.95}, kRev3{{{30, 1360, 1024, 1}}, 4.95, true};
constexpr SimUsb2Ccd k1M39{{{30, 1360, 1024, 1}}, 7.73}, k1M9{{{28, 1600, 1200, 0}}, 5.61};
constexpr SimUsb2Ccd k3M1{{{50, 2048, 1536, 0, 2, 2288}, {12, 2048, 240, 0, 1, 0, 2}}, 4.95};
constexpr SimUsb2Ccd k4M9{{{80, 2560, 1920, 0, 2}, {63, 2560, 960, 3}}, 4.95};
constexpr SimUsb2Ccd k5M0{{{81, 2592, 1944, 2, 3}, {9, 2240, 210, 2}}, 4.95};

constexpr SimModel kModels[] = {
    {u"Usb2FpgaCcdB1M39Rev2", make_board<Usb2CcdBoard, &kRev2>},
    {u"Usb2FpgaCcdB1M39Rev3", make_board<Usb2CcdBoard, &kRev3>},
    {u"Usb2FpgaCcdA1M39", make_board<Usb2CcdBoard, &k1M39>},
    {u"Usb2FpgaCcdA1M9", make_board<Usb2CcdBoard, &k1M9>},
    {u"Usb2FpgaCcdA3M1", make_board<Usb2CcdBoard, &k3M1>},
    {u"Usb2FpgaCcdA4M9", make_board<Usb2CcdBoard, &k4M9>},
    {u"Usb2FpgaCcdA5M0", make_board<Usb2CcdBoard, &k5M0>},
};

}  // namespace

std::span<const SimModel> usb2ccd_boards() {
  return kModels;
}
