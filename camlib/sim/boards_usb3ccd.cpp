// USB3 cameras with a CCD. Their registers have 32 bits: request 0x0D writes the high half, then 0x0E the low half.
// Request 0x0C reads a whole register.
#include <algorithm>
#include <cmath>

#include "camlib/sim/sim_boards.h"

namespace {

struct SimCcd {
  // The board gives back the value that is written to its register `echo`. One variant of the board answers `other`
  // instead if this value is `code`.
  uint16_t echo, code, other;
  int sizes[3][2];
  int phase;
  double clocks, gain;  // clocks in a microsecond; gain factor of the signal processor
  bool cooled;
};

class CcdBoard : public SimBoard {
 public:
  explicit CcdBoard(const SimCcd* ccd) : ccd_(*ccd) {}

  SimFrame frame(const SimRegisters& r) const override {
    const auto reg = [&](uint16_t number) { return r(kRequestRead32, number); };
    if (reg(0x1500) == 0) return {};
    SimFrame f;
    f.width = f.full_width = static_cast<int>(reg(0x1300));
    f.height = f.full_height = static_cast<int>(reg(0x1400));
    f.cut_out_of(ccd_.sizes[0][0], ccd_.sizes[0][1]);
    const auto size =
        std::ranges::find_if(ccd_.sizes, [&](const int(&s)[2]) { return s[0] == f.width && s[1] == f.height; });
    if (size == std::end(ccd_.sizes)) return {};
    f.row = static_cast<int>(size - ccd_.sizes);
    f.phase = ccd_.phase;
    f.depth = reg(0x5000) ? 14 : 8;
    f.extra = 4;
    f.line_us = reg(0x2000) / ccd_.clocks;
    f.exposure_us = (double(reg(0x4000)) - (reg(0x0075) >> 14)) * f.line_us;
    f.gain = std::pow(10, (reg(0x0105) * 0.0358 + 5.75) / 20) / (2 * ccd_.gain);
    return f;
  }
  uint32_t identity(uint8_t request, uint16_t number) const override {
    if (request == kRequestRead32 && number == 0xFFFF) return 0x9928;
    if (request == kRequestRead && number == 0xFEFF && ccd_.cooled) return 0x0102;
    return 0;
  }
  void written(SimRegisters& r, uint8_t request, uint16_t number) override {
    if (request != kRequestRead32) return;
    const uint32_t value = r(request, number);
    if (number == ccd_.echo) {
      r.set(request, number, 0x99280000 | (variant && value == ccd_.code ? ccd_.other : value));
    } else if (number == 0x6000) {  // the temperature comes half a degree nearer to the target at each reading
      const int goal = r(request, 0x2700) ? static_cast<int16_t>(r(request, 0x2600)) : kRoom;
      temperature_ += std::clamp(goal - temperature_, -5, 5);
      r.set(request, number, static_cast<uint16_t>(temperature_));
    }
  }
  std::optional<int> triggered(const SimRegisters& r, uint8_t request, uint16_t number) const override {
    if (request == kRequestRead32 && number == 0x1500 && waits_for_trigger(r))
      return external(r) ? 0 : r(request, number);
    return {};
  }
  bool waits_for_pulse(const SimRegisters& r) const override { return external(r); }
  bool waits_for_trigger(const SimRegisters& r) const override { return r(kRequestRead32, 0x1500) != 0xFFFF; }

 private:
  static constexpr int kRoom = 250;  // the room's temperature, in tenths of a degree
  bool external(const SimRegisters& r) const { return ccd_.cooled && r(kRequestRead32, 0x2500) == 0; }

  const SimCcd& ccd_;
  int temperature_ = kRoom;
};

constexpr SimCcd k1M43{0xFFF9, 0x825, 0x1825, {{1376, 1040}}, 1, 53.571, 1.1, true};
constexpr SimCcd k1M39{0xFFFA, 0x285, 0x1285, {{1360, 1024}}, 2, 30, 1.2, true};
constexpr SimCcd k2M8{0xFFFE, 0x674, 0x674, {{1938, 1460}, {1610, 1212}, {1930, 1092}}, 1, 53.846, 1.4, true};
constexpr SimCcd k6M0{0xFFFB, 0x694, 0x695, {{2748, 2200}, {2748, 1092}}, 3, 53.846, 1.4, true};

constexpr SimCcd mono(SimCcd ccd) {
  ccd.phase = -1;
  return ccd;
}
constexpr SimCcd uncooled(SimCcd ccd) {
  ccd.clocks = 53.846;
  ccd.cooled = false;
  return ccd;
}
constexpr SimCcd k1M43Mono = mono(k1M43), k2M8Mono = mono(k2M8), k6M0Mono = mono(k6M0);
constexpr SimCcd kAfe1M43 = uncooled(k1M43), kAfe2M8 = uncooled(k2M8), kAfe6M0 = uncooled(k6M0);
constexpr SimCcd kAfe1M43Mono = mono(kAfe1M43), kAfe2M8Mono = mono(kAfe2M8), kAfe6M0Mono = mono(kAfe6M0);

constexpr SimModel kModels[] = {
    {u"Usb3CooledCcd1M43Mono", make_board<CcdBoard, &k1M43Mono>},
    {u"Usb3CooledCcd1M39", make_board<CcdBoard, &k1M39>},
    {u"Usb3CooledCcd1M43", make_board<CcdBoard, &k1M43>},
    {u"Usb3CooledCcd2M8Mono", make_board<CcdBoard, &k2M8Mono>},
    {u"Usb3CooledCcd2M8", make_board<CcdBoard, &k2M8>},
    {u"Usb3CooledCcd6M0Mono", make_board<CcdBoard, &k6M0Mono>},
    {u"Usb3CooledCcd6M0", make_board<CcdBoard, &k6M0>},
    {u"Usb3AfeCcd1M43Mono", make_board<CcdBoard, &kAfe1M43Mono>},
    {u"Usb3AfeCcd1M43", make_board<CcdBoard, &kAfe1M43>},
    {u"Usb3AfeCcd2M8Mono", make_board<CcdBoard, &kAfe2M8Mono>},
    {u"Usb3AfeCcd2M8", make_board<CcdBoard, &kAfe2M8>},
    {u"Usb3AfeCcd6M0Mono", make_board<CcdBoard, &kAfe6M0Mono>},
    {u"Usb3AfeCcd6M0", make_board<CcdBoard, &kAfe6M0>},
};

}  // namespace

std::span<const SimModel> usb3ccd_boards() {
  return kModels;
}
