// USB3 cameras with a CCD. The CCD's signal processor and the board's logic share one set of 32-bit registers. The
// smaller sizes show a part of the picture and don't reduce it. A still is a frame of the live picture.
#pragma once
#include <span>

#include "camlib/models/sensor.h"

struct CcdReg {
  uint16_t number;
  uint32_t value;
  uint16_t last = 0;  // All registers up to this one get the value. With 0 only the first register gets it.
};
// A timing register. Its value grows by `factor` for each clock by which a line is longer than the shortest.
struct CcdLineReg {
  uint16_t number;
  uint32_t factor, value;
};

// A sensor's identity, registers and timing.
struct Usb3Ccd {
  // To check the identity, `code` is written to the register `echo`, and the signal processor gives it back. Some
  // boards change a bit of this answer, and need other values in their registers.
  uint16_t echo, code;
  struct Board {
    uint16_t answer;  // what the board answers, or 0 if there is no such board
    std::span<const CcdReg> set_up, table;
  } boards[2];
  struct Mode {
    std::span<const CcdReg> table;
    uint16_t first_line, lines;  // the line in which the pixels start, and the number of lines in the shortest frame
    std::span<const CcdReg> usb2{};
  } modes[3];
  uint16_t first_clock, line;  // start of the pixels in a line, and the line's shortest length
  struct Speed {
    uint16_t usb3, usb2, usb2_high;  // clocks added to each line: at USB3, at USB2, at USB2 with deep samples
  } speeds[3];                       // a record for each speed level
  std::span<const CcdLineReg> line_registers;
  double clocks;  // clocks in a microsecond
  double gain;    // gain factor of the signal processor
  uint8_t trigger_pause = 0;
  uint8_t second_copy = 0;  // is added to first_clock and line in the second copy of the timing registers
  bool nearest = false;     // whether exposures are rounded to the nearest line
};

class CUsb3CcdGroup : public PLHlper<CEzusbCmos> {
 public:
  CUsb3CcdGroup(const MemberInfo& info, const CameraOpen& how, const Usb3Ccd& ccd) : PLHlper(info, how), ccd_(ccd) {}
  bool StartSensor(uint32_t index) override;
  void StopSensor() override;
  HRESULT SoftTrigger(uint16_t count) override;
  void ApplyTriggerMode() override;

 protected:
  bool AfterOpen() override;
  void SetExposureTime(uint32_t time) override;
  void SetGain(uint16_t percent) override;
  void SetSensorBitDepth(bool high) override;
  void WriteLineTiming(uint16_t level) override;
  void Write(uint16_t reg, uint32_t value, uint32_t pause = 0);

 private:
  bool InitSensor();
  void ProgramMode();
  void LoadRegisterTable(std::span<const CcdReg> table);
  const Usb3Ccd::Mode& mode() const { return ccd_.modes[ResolutionIndex()]; }
  uint32_t longer_by(uint16_t level) const;

  const Usb3Ccd& ccd_;
};

// Cameras with a thermo-electric cooler, a fan and an input for triggers.
class CUsb3CooledCcdGroup : public CUsb3CcdGroup {
 public:
  using CUsb3CcdGroup::CUsb3CcdGroup;
  HRESULT get_FpgaVersion(char version[16]) override;
  HRESULT GetTemperature(int16_t* tenths) override;

 protected:
  HRESULT SetFan(uint16_t speed) override;
  HRESULT SetTec(bool on) override;
  HRESULT SetTecTarget(int tenths) override;
};
