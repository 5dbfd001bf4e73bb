// USB3 cameras whose FPGA makes the frame. Its registers are written with request 0x0B; 0x1000 + page passes one on to
// the sensor: (register << 8 | value).
#include <algorithm>
#include <cmath>

#include "camlib/sim/sim_boards.h"

namespace {

struct SonySensor {
  int width, height;  // of a member that writes no window
  int phase, depth;
  uint16_t fpga;  // its identity
  double clock;   // lines are time x clock / line length
};

class SonyBoard : public SimBoard {
 public:
  explicit SonyBoard(const SonySensor* sensor) : sensor_(*sensor) {}

  SimFrame frame(const SimRegisters& r) const override {
    const auto fpga = [&](uint16_t number) { return r(kRequestWrite, number); };
    if (fpga(0x0A00) == 0 || page(0x02, 0x00) != 0) return {};  // gate shut, or standby
    SimFrame f;
    f.width = f.full_width = sensor_.width;
    f.height = f.full_height = sensor_.height;
    f.phase = sensor_.phase;
    f.depth = fpga(0x0200) ? sensor_.depth : 8;
    f.extra = 4;
    const double length = fpga(0x4000) * 65536.0 + fpga(0x5000), shutter = page(0x02, 0x9A) | page(0x02, 0x9B) << 8;
    f.exposure_us = std::max(0.0, length - shutter) * fpga(0x8000) / sensor_.clock;
    f.gain = std::pow(10, (page(0x04, 0x04) | (page(0x04, 0x05) & 1) << 8) / 200.0);
    return f;
  }
  int written(const SimRegisters& r, uint8_t request, uint16_t number) override {
    if (request == kRequestWrite && number >> 8 == 0x10) {
      const uint32_t value = r(request, number);
      sensor_registers_[number & 0xFF][value >> 8 & 0xFF] = static_cast<uint8_t>(value);
    }
    return 0;
  }
  uint32_t identity(uint8_t request, uint16_t number) const override {
    if (request != kRequestRead) return 0;
    return number == 0xFFFF ? sensor_.fpga : number == 0xFEFF ? 0x0102 : 0;
  }

 private:
  uint32_t page(uint8_t page, uint8_t number) const { return sensor_registers_[page][number]; }
  const SonySensor& sensor_;
  uint8_t sensor_registers_[256][256] = {};
};

constexpr SonySensor k2M3Alt{1920, 1200, 2, 12, 0x230B, 23.65};

constexpr SimModel kModels[] = {
    {u"Usb3SonyCmos2M3Alt", make_board<SonyBoard, &k2M3Alt>},
};

}  // namespace

std::span<const SimModel> usb3sony_boards() {
  return kModels;
}
