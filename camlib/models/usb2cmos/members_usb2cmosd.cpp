#include "camlib/models/gain_codes.h"
#include "camlib/models/member_list.h"
#include "camlib/models/usb2cmos/records.h"
#include "camlib/models/usb2cmos/sensors.h"

namespace {

constexpr DirectCmosSensor kSensor = large_sensor(calc_analog_gain_code, 1.15, 1.58, false);

// This camera stops its sensor for a new line timing, and always sends the whole picture.
class CUsb2CmosD9M8 final : public CUsb2Sensor8M0 {
 public:
  static constexpr MemberInfo kInfo =
      usb2cmos_member(kRecord9M8, u"Usb2CmosD9M8", {0x6B10}, ZENTRIX_FLAG_BINSKIP, 2, {2, 8, 27});
  static constexpr Clock kClock{.pll = {4, 1, 8, 1, 4, 40}, .megahertz = 48};
  static constexpr Program kProgram{.clock = kClock, .first = k9M8};
  explicit CUsb2CmosD9M8(const CameraOpen& how) : CUsb2Sensor8M0(kInfo, how, kSensor, kProgram) {}

  void WriteRoi(const RawRect&) override {}

 private:
  // Length of a line in clocks: a row for each mode, with a value for each speed level.
  static constexpr int kLines[3][6] = {
      {9600, 8600, 8200, 8000, 7800, 7600}, {5000, 4800, 4600, 4400, 4200, 4000}, {3000, 2800, 2600, 2400, 2200, 2000}};

  bool InitSensor() override {
    WakeUp(5);
    WriteMode();
    Run();
    RewriteTiming();
    return true;
  }
  void WriteMode() { WriteWindow(window({}), {{kFrameLength, kFrame[mode()]}}); }
  void WriteLineTiming(uint16_t level) override {
    const int line = kLines[mode()][level];
    LoadRegisterTable({{kStream, 0}, {kMultiplier, 32}, {kLine, line}, {kPause, 20}, {kStream, 0x100}, {kPause, 30}});
    KeepLine(line);
  }
  void RewriteMode() override {
    Write(kStream, 0);
    WriteMode();
    Write(kStream, 0x100);
    ApplyExposureTime();
  }
  void ReinitMode(bool still) override {
    SwitchTiming(still);
    WriteMode();
    LoadRegisterTable({{kPause, 30}, {kRun, 0x10DE}});
  }
};

constexpr ModelMember kMembers[] = {ZentrixImpl<CUsb2CmosD9M8>};

}  // namespace

std::span<const ModelMember> usb2cmosd_members() {
  return kMembers;
}
