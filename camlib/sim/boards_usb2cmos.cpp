// USB2 cameras whose controller writes the sensor's registers directly, with request 0x0B.
#include <algorithm>

#include "camlib/sim/sim_boards.h"

namespace {

// 3.1 megapixels, 2048 x 1536.
class Sensor3M1 : public SimBoard {
 public:
  explicit Sensor3M1(bool triggers) : triggers_(triggers) {}

  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return static_cast<int>(r(kRequestWrite, number)); };
    if (reg(13) != 0) return {};  // held in reset
    const int mode = std::min(reg(34) & 0xF, 2), k = mode + 1;
    constexpr int kFirst[3][2] = {{20, 32}, {20, 32}, {22, 36}}, kFull[3][2] = {{2048, 1536}, {1024, 768}, {680, 510}};
    constexpr int kOverhead[3] = {369, 695, 1013}, kShortest[3] = {647, 1305, 1947};
    SimFrame f;
    f.width = (reg(4) + 1) / k;
    f.height = (reg(3) + 1) / k;
    f.left = (reg(2) - kFirst[mode][1]) / k;
    f.top = (reg(1) - kFirst[mode][0]) / k;
    f.full_width = kFull[mode][0];
    f.full_height = kFull[mode][1];
    f.row = mode;
    const int line = std::max(kShortest[mode], f.width + reg(5) + kOverhead[mode]);
    const int divider = reg(10) == 0x8002 ? 4 : reg(10) == 0x8001 ? 2 : 1;
    f.exposure_us = reg(9) * double(line) * divider / 48;
    const int code = reg(43) & 0xFF;
    f.gain = (code & 64 ? (code & 63) * 2 : code) * 100 / 1500.0;
    return f;
  }
  int written(SimRegisters& r, uint8_t, uint16_t number) override {
    return waits_for_trigger(r) && number == 11 && r(kRequestWrite, 11) == 1 && r(kRequestWrite, 7) == 2;
  }
  bool waits_for_trigger(const SimRegisters& r) const override { return triggers_ && r(kRequestWrite, 30) == 0x8740; }

 private:
  const bool triggers_;
};

constexpr SimModel kModels[] = {
    {u"Usb2CmosF3M1", make_board<Sensor3M1, false>},
    {u"Usb2CmosF3M1Rev2", make_board<Sensor3M1, true>},
};

}  // namespace

std::span<const SimModel> usb2cmos_boards() {
  return kModels;
}
