// USB3 cameras with a Sony sensor behind an FPGA, which makes the frame. Some sensors are reached over I2C, others
// through the FPGA. With the latter, the high byte of a register's number selects a page.
#pragma once
#include <initializer_list>

#include "camlib/models/fpga_camera.h"
#include "camlib/models/sensor.h"

using SonyLine = std::array<uint16_t, 2>;  // a line's length in clocks: with 8 bits, then with the sensor's full depth
constexpr SonyLine both(uint16_t clocks) {
  return {clocks, clocks};
}
constexpr SonyLine doubled(uint16_t clocks) {
  return {clocks, static_cast<uint16_t>(2 * clocks)};
}
struct SonySpeed {
  // Line lengths for each size. A size that the sensor can read both by binning and by skipping pixels takes two
  // entries, the first one for binning.
  std::array<SonyLine, 3> usb3, usb2;
};

// The data of a camera model that its MemberInfo doesn't hold: FPGA, region and line lengths.
struct SonyMember {
  uint16_t identity = 0;  // the FPGA's identity, or 0 if the FPGA isn't asked for it
  bool late = false;      // whether the FPGA needs more time to start; if so, the board's version is read, too
  FpgaRegion region{};
  // Line lengths for each speed level, or none if the class of the sensor has them.
  std::span<const SonySpeed> speeds{};
};

class CUsb3SonyGroup : public PLHlper<CEzusbCmos, FpgaCamera> {
 public:
  enum Bus : bool { I2C, Relay };
  CUsb3SonyGroup(const MemberInfo& info, const CameraOpen& how, Bus bus, const FpgaSensor& sensor,
                 const SonyMember& member)
      : PLHlper(info, how, sensor, member.region, uint16_t{0xA200}), member_(member), bus_(bus) {}
  HRESULT get_FpgaVersion(char version[16]) override;
  RawRect NormalizeRoi(const RawRect& wanted) const override { return FitRegion(wanted); }
  void WriteRoi(const RawRect& region) override { WriteRegion(region); }

 protected:
  bool AfterOpen() override;  // waits until the FPGA gives its identity
  int LineLength(uint16_t level) const override;

  // Waits at most 2 s until the sensor's registers hold these values.
  bool WaitForSensor(std::initializer_list<Reg> identity);
  void WriteBitDepth() { bFX2WriteSonyBitdepth(IsHighBitDepth()); }
  void WriteSonyMode(uint16_t mode);

 private:
  void WriteFpga(uint16_t reg, uint16_t value) override { bFX2WriteFPGAV2(reg, value); }
  void WriteSensor(uint16_t reg, uint8_t value) override;

  const SonyMember& member_;
  const Bus bus_;
};
