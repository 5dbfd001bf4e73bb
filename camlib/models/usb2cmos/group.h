// USB2 cameras without an FPGA: the controller writes the sensor's registers and passes its 8-bit pixels on as they
// are. One register holds the exposure as a number of lines, so it is written anew whenever the line changes.
#pragma once
#include <span>

#include "camlib/models/plhlper.h"
#include "camlib/models/registers.h"

// Where a sensor has what.
struct Usb2CmosSensor {
  uint16_t exposure;         // register: exposed lines
  uint16_t gain, next_gain;  // register of the first colour's gain, and how far it is to the next of the four
  uint16_t (*gain_code)(uint32_t percent);
  double second = 1, third = 1;  // what these colours get times the gain of the others
  uint16_t gain_base = 0;        // comes to the codes
  // The line timing belongs to the window: after a change of speed both are written before the next frame.
  bool timing_with_window = false;
};

class CUsb2CmosGroup : public PLHlper<CEzusbCmos> {
 public:
  CUsb2CmosGroup(const MemberInfo& info, const CameraOpen& how, const Usb2CmosSensor& sensor)
      : PLHlper(info, how), sensor_(sensor), mode_(info.first_index) {}
  bool StartSensor(uint32_t index) override;
  void SwitchResolution(uint32_t index, bool entering_still) override;
  void SetSpeed(uint16_t level, bool force) override;
  RawRect NormalizeRoi(const RawRect& wanted) const override;

 protected:
  // ---- What the sensors give
  virtual bool InitSensor() = 0;                        // the whole start sequence; false: the sensor doesn't answer
  virtual void ReinitMode(bool still) { (void)still; }  // mode() has changed, for a still or back to the live picture
  virtual int ColumnStep() const { return 2; }          // of regions in the present mode; rows come in pairs

  // ---- What they use
  int mode() const { return mode_; }  // the size for which the sensor is programmed
  const ResolutionEntry& size() const { return info().size[static_cast<size_t>(mode())]; }
  RawRect window(const RawRect& region) const;  // the full picture where there is no region
  bool binning() const { return mode() != 0 && has(ZENTRIX_FLAG_BINSKIP) && !skip(); }
  void Write(int reg, int value) { bFX2WriteSensor(static_cast<uint16_t>(reg), static_cast<uint16_t>(value)); }
  void LoadRegisterTable(std::initializer_list<Reg> table);
  bool WaitForSensor(uint16_t reg, uint16_t identity, uint16_t mask, int reads, uint32_t pause);
  void RewriteTiming() { SetSpeed(speed(), true); }
  uint16_t ExposedLines(uint32_t time) const;

  void SetExposureTime(uint32_t time) override { Write(sensor_.exposure, ExposedLines(time)); }
  void SetGain(uint16_t percent) override;
  void RewriteMode() override { mark_roi_pending(); }

  std::atomic<int> line_{1}, megahertz_{1};  // of the exposure: length of a line in clocks, and how fast these are

 private:
  const Usb2CmosSensor& sensor_;
  std::atomic<int> mode_;
};
