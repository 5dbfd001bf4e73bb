// USB2 cameras with a CCD. A front end drives the CCD and amplifies its signal; an FPGA counts lines and frames. Some
// cameras read the full picture in fields, and have a fast binned size for the live picture.
#pragma once
#include <span>

#include "camlib/models/registers.h"
#include "camlib/models/sensor.h"

// A sensor's timing, front-end tables and gain.
struct Usb2Ccd {
  struct Mode {
    std::span<const Reg> table;     // register table of the front end
    uint16_t frame;                 // number of lines of the shortest frame
    uint16_t first_clock, line, q;  // values of the FPGA registers 2 to 4
    uint8_t fields = 1;             // number of fields in a frame; if there are n, each has every n-th row
    uint16_t next_line = 0;         // value of FPGA register 7; 0 means the same value as line
    // Number of clocks in a line, for converting exposure times to lines; 0 means that `line` is used for this.
    uint16_t exposed_line = 0;
  } modes[2];
  uint16_t gain;                // the front end's gain, in percent, when the user chooses 100 %
  uint16_t standard_gain_code;  // code for gains out of the camera's range
  // Value of the front end's register 0x37 at the lower speed, or 0 if the value in Mode::table serves both speeds.
  uint8_t slow_0x37 = 0;
  bool brighter_binned = false;
};

class CUsb2CcdGroup : public PLHlper<CEzusb> {
 public:
  CUsb2CcdGroup(const MemberInfo& info, const CameraOpen& how, const Usb2Ccd& ccd)
      : PLHlper(info, how), ccd_(ccd), mode_(info.first_index) {}
  bool StartSensor(uint32_t index) override;
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;
  int GetFieldCount() const override { return mode().fields; }
  bool OnGrabPacket(const GrabPacket& packet) override;

 protected:
  void SetExposureTime(uint32_t time) override;
  void SetGain(uint16_t percent) override;
  int GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool still) override;

  static constexpr double kClocks = 28.6364;                // clock cycles in a microsecond, at full speed
  bool LoadMode(const Usb2Ccd::Mode& mode, double clocks);  // returns false if the front end has refused a value
  bool is_fastest() const { return speed() == info().max_speed; }
  void StartStream();

 private:
  const Usb2Ccd::Mode& mode() const { return ccd_.modes[mode_]; }
  bool LoadMode();
  void TakeFrameLength();  // makes the FPGA use the frame length that was written

  const Usb2Ccd& ccd_;
  std::atomic<int> mode_;
  // Number of lines in a frame, and length of a line in microseconds, as they were programmed last. They stay valid
  // after a change of speed, which takes effect only at the next start.
  std::atomic<uint32_t> frame_{0};
  std::atomic<double> line_us_{1};
};
