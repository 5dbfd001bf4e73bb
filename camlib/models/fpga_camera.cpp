#include "camlib/models/fpga_camera.h"

#include <algorithm>

namespace {

enum FpgaRegister : uint16_t {
  kDepth = 0x0200,
  kGate = 0x0A00,
  kFrameHigh = 0x4000,
  kFrameLow = 0x5000,
  kLine = 0x8000,
};

}  // namespace

void widen(int& from, int& to, int least, int full) {
  if (to - from >= least) return;
  if (from < full - to)
    to = from + least;
  else
    from = to - least;
}

FpgaCamera::FpgaCamera(CEzusb& usb, const MemberInfo& info, const CameraOpen& how, const FpgaSensor& sensor,
                       const FpgaRegion& region, uint16_t window)
    : PLHlperBase(usb, info, how), sensor_(sensor), region_(region), window_(window), mode_(info.first_index) {}

bool FpgaCamera::StartSensor(uint32_t index) {
  switch_mode(index);
  SetResolution(index);
  if (has(ZENTRIX_FLAG_ISP)) SendProcessFlags();
  // The sensor starts without a region, so the region must be written again.
  if (usb().sensor_window() != RawRect{}) usb().mark_roi_pending();
  return InitSensor();
}

// ---- Registers

void FpgaCamera::LoadRegisterTable(std::span<const Reg> table) {
  for (const auto& [number, value] : table) {
    if (number == kPause)
      usb().Pause(static_cast<uint32_t>(value));
    else
      WriteSensor(static_cast<uint16_t>(number), static_cast<uint8_t>(value));
  }
}

void FpgaCamera::WriteSensorBytes(uint16_t first, uint32_t value, int bytes) {
  for (int i = 0; i < bytes; i++) WriteSensor(static_cast<uint16_t>(first + i), static_cast<uint8_t>(value >> 8 * i));
}

void FpgaCamera::Hold(bool on) {
  if (sensor_.hold) WriteSensor(sensor_.hold, on);
}

void FpgaCamera::WriteLine(int length) {
  line_ = length;
  if (!sensor_.line) return WriteFpga(kLine, static_cast<uint16_t>(length));
  Hold(true);
  WriteSensorBytes(sensor_.line, static_cast<uint32_t>(length), 2);
  Hold(false);
}

void FpgaCamera::WriteFrameLength(uint32_t lines) {
  if (sensor_.frame) return WriteSensorBytes(sensor_.frame, lines, 3);
  WriteFpga(kFrameHigh, static_cast<uint16_t>(lines >> 16));
  WriteFpga(kFrameLow, static_cast<uint16_t>(lines));
}

void FpgaCamera::SwitchTiming(bool still, uint16_t level, int live_light, int still_light) {
  if (!still) return RewriteTiming();
  {
    platform::Lock guard(sensor_lock());
    WriteLineTiming(level);
  }
  usb().Pause(5);
  uint32_t time = info().exposure.standard;
  GetEffectiveExpoTime(&time);
  const auto& range = info().exposure;
  SendExposure(static_cast<uint32_t>(
      std::clamp<uint64_t>(uint64_t{time} * live_light / still_light, range.minimum, range.maximum)));
}

void FpgaCamera::WriteFpgaWindow(int width, int height, int x, int y) {
  uint16_t reg = window_;
  for (const int value : {width, height, x, y}) {
    WriteFpga(reg, static_cast<uint16_t>(value));
    reg += 0x200;
  }
}

void FpgaCamera::CloseGate(uint32_t pause) {
  WriteFpga(kGate, 0);
  if (pause) usb().Pause(pause);
  WriteFpga(kGate, 0);
}
void FpgaCamera::OpenGate(uint32_t pause) {
  WriteFpga(kGate, 0);
  if (pause) usb().Pause(pause);
  WriteFpga(kGate, 0xFFFF);
}

// ---- Settings

FrameTiming FpgaCamera::MakeFrame(uint32_t time) {
  time = std::clamp(time, info().exposure.minimum, info().exposure.maximum);
  const int written = line_.exchange(usual_line_);
  FrameTiming t = Expose(time);
  for (; t.too_long; t = Expose(time)) line_ = 2 * line_;
  if (line_ != written) WriteLine(line_);
  return t;
}

void FpgaCamera::SetExposureTime(uint32_t time) {
  const FrameTiming t = MakeFrame(time);
  Hold(true);
  if (sensor_.frame_order == FpgaSensor::BeforeShutter) WriteFrameLength(t.frame);
  WriteSensorBytes(sensor_.shutter, t.shutter, sensor_.shutter_bytes);
  if (sensor_.frame_order == FpgaSensor::BehindShutter) WriteFrameLength(t.frame);
  Hold(false);
  if (sensor_.frame_order == FpgaSensor::BehindHold) WriteFrameLength(t.frame);
}

void FpgaCamera::SetGain(uint16_t percent) {
  const uint16_t code = GainCode(percent);
  if (sensor_.gain_bytes == 1) return WriteSensor(sensor_.gain, static_cast<uint8_t>(code));
  Hold(true);
  WriteSensorBytes(sensor_.gain, code, sensor_.gain_bytes);
  Hold(false);
}

// Also writes the line timing again, since the length of the lines depends on the bit depth.
void FpgaCamera::SetSensorBitDepth(bool high) {
  WriteFpga(kDepth, high);
  RewriteTiming();
}

// ---- Region

RawRect FpgaCamera::FitRegion(const RawRect& wanted) const {
  if (!region_.step_x) return {};
  const auto down = [](int v, int step) { return v / step * step; };
  const auto up = [](int v, int step) { return (v + step - 1) / step * step; };
  RawRect r{down(wanted.left, region_.step_x), down(wanted.top, region_.step_y), up(wanted.right, region_.step_x),
            up(wanted.bottom, region_.step_y)};
  if (mode_ != 0) return r;
  const ResolutionEntry& full = info().size[0];
  if (r == RawRect{}) return {0, 0, full.width, full.height};
  widen(r.left, r.right, region_.least_width, full.width);
  widen(r.top, r.bottom, region_.least_height, full.height);
  return r;
}

void FpgaCamera::WriteRegion(const RawRect& region) {
  const ResolutionEntry& size = info().size[static_cast<size_t>(mode())];
  RawRect r = region == RawRect{} ? RawRect{0, 0, size.width, size.height} : region;
  if (region_.from_below && mode() == 0) r = {r.left, size.height - r.bottom, r.right, size.height - r.top};
  WriteWindow(r);
}
