#include "camlib/sim/fpga_board.h"

#include <algorithm>
#include <cmath>

#include "platform/bytes.h"

double factor_tenth_db(int code) {
  return std::pow(10, code / 200.0);
}
double factor_third_db(int code) {
  return std::pow(10, code * 0.3 / 20);
}
double factor_offset_db(int code) {
  return std::pow(10, (code / 10.0 + 3) / 20) / 1.42;
}
double factor_reciprocal(int code) {
  return 2048.0 / (2048 - code);
}

FpgaBoard::FpgaBoard(const SimSensor& sensor, const SimFpga& fpga, uint8_t fpga_code, uint8_t sensor_code,
                     uint16_t window)
    : sensor_(sensor), fpga_(fpga), fpga_code_(fpga_code), sensor_code_(sensor_code), window_(window) {
  version = fpga.version;
  if (fpga.isp) look_ = std::make_shared<SimLook>();
}

uint32_t FpgaBoard::identity(uint8_t request, uint16_t number) const {
  if (request == kRequestRead) {
    constexpr uint16_t kThermometer = 695;  // stands for 35 degrees
    if (number == 0xFFFF) return fpga_.identity;
    if (number == 0xFEFF) return 0x0102;
    if (fpga_.thermometer && number == fpga_.thermometer) return kThermometer & 0xFF;
    if (fpga_.thermometer && number == fpga_.thermometer + 1) return kThermometer >> 8;
  }
  if (request == sensor_code_) {
    for (const auto& id : sensor_.identity)
      if (id.number && id.number == number) return id.value;
    if (number == sensor_.standby) return sensor_.running == 0;
  }
  return 0;
}

void FpgaBoard::written(SimRegisters& r, uint8_t request, uint16_t number) {
  if (request == kRequestSensorRestart ||
      (request == sensor_code_ && sensor_.reset && number == sensor_.reset && r(request, number) == 1))
    r.clear(sensor_code_);
  if (request != fpga_code_) return;
  const uint32_t value = r(request, number);
  if (number >> 8 == 0x10)  // goes on to the sensor: `number` tells the page, `value` the register and its value
    r.set(sensor_code_, static_cast<uint16_t>(number << 8 | value >> 8), value & 0xFF);
  else if (look_)
    take_look(r);
}

void FpgaBoard::take_look(const SimRegisters& r) {
  const auto reg = [&](int number) { return static_cast<int>(r(fpga_code_, static_cast<uint16_t>(number))); };
  const auto area = [&](int first) {
    const int left = reg(first) * 4, top = reg(first + 0x200);
    return RawRect{left, top, left + reg(first + 0x400) * 4, top + reg(first + 0x600)};
  };
  auto look = std::make_shared<SimLook>();
  look->areas = {area(0x7200), area(0x3200)};
  look->tone = look_->tone;
  if (reg(0xF200) && reg(0xFC00))
    for (int i = 0; i < 3; i++) look->gains[static_cast<size_t>(i)] = reg(0xD400 + 0x200 * i) / 256.0;
  if (reg(0xF200) && reg(0xF800))
    for (int i = 0; i < 9; i++)
      look->matrix[static_cast<size_t>(i)] = static_cast<int16_t>(reg(0x6000 + 0x200 * i)) / 1023.0;
  if (*look != *look_) look_ = look;
}

void FpgaBoard::take_tone(uint16_t first, std::span<const uint8_t> entries) {
  if (!look_) return;
  auto look = std::make_shared<SimLook>(*look_);
  look->tone.resize(1 << kSimLookDepth);
  platform::ByteReader in(entries);
  for (size_t i = first; i < look->tone.size() && in.left(); i++) look->tone[i] = in.u16();
  look_ = look;
}

SimFrame FpgaBoard::frame(const SimRegisters& r) const {
  const auto fpga = [&](int number) { return static_cast<int>(r(fpga_code_, static_cast<uint16_t>(number))); };
  const auto sensor = [&](int first, int bytes) {
    int value = 0;
    for (int i = bytes; i-- > 0;)
      value = value << 8 | static_cast<int>(r(sensor_code_, static_cast<uint16_t>(first + i)));
    return value;
  };
  if (sensor(sensor_.standby, 1) != sensor_.running || (sensor_.gate && fpga(0x0A00) == 0)) return {};
  int index = 0;
  if (const auto& mode = sensor_.mode; mode.number) {
    const int value = mode.of_fpga ? fpga(mode.number) : sensor(mode.number, 1);
    index = static_cast<int>(std::ranges::find(mode.values, value) - mode.values);
    if (index == std::ssize(mode.values)) return {};
  }
  const SimSensor::Mode& mode = sensor_.modes[index];

  SimFrame f;
  f.width = f.full_width = mode.width;
  f.height = f.full_height = mode.height;
  f.cut_out_of(sensor_.modes[0].width, sensor_.modes[0].height);
  if (mode.unit) {
    const auto& crop = sensor_.crop;
    const bool full = index == 0;
    f.width = fpga(window_) * mode.unit;
    f.height = fpga(window_ + 0x200);
    f.left = full && crop.x ? sensor(crop.x, 2) - crop.first_x : (fpga(window_ + 0x400) - mode.x) * mode.unit;
    f.top = full && crop.y ? sensor(crop.y, 2) - crop.first_y : fpga(window_ + 0x600) - mode.y;
    if (full && crop.end) f.top = f.height == mode.height ? 0 : crop.end - sensor(crop.y, 2);
    if (full && crop.from_below) f.top = mode.height - f.height - f.top;
  }
  f.phase = sensor_.phase;
  f.depth = fpga(0x0200) ? sensor_.depth : 8;
  f.header = fpga_.framed && version >= 1 ? 4 : 0;
  f.extra = fpga_.extra;
  f.row = index;
  const int line = sensor_.line ? sensor(sensor_.line, 2) : fpga(0x8000);
  const double length = sensor_.length ? sensor(sensor_.length, 3) : fpga(0x4000) * 65536.0 + fpga(0x5000);
  f.light = mode.light;
  f.line_us = line / mode.clocks;
  f.exposure_us = std::max(0.0, length - sensor(sensor_.shutter, sensor_.shutter_bytes)) * f.line_us;
  f.gain = sensor_.factor(sensor(sensor_.gain, 2));
  f.look = look_;
  return f;
}
