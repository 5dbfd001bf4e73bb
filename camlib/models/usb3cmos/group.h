// USB3 cameras without an FPGA, or with one that only cuts the picture: the controller writes the sensor's registers.
#pragma once
#include "camlib/models/direct_cmos.h"

class CUsb3CmosGroup : public CLargeCmosGroup {
 public:
  // lost is the number of clocks by which an exposure is shorter than its lines.
  CUsb3CmosGroup(const MemberInfo& info, const CameraOpen& how, const DirectCmosSensor& sensor, int lost = 0);
  bool StartSensor(uint32_t index) override;
  void StopSensor() override;
  void RecoverFromError(int code) override;

 protected:
  // ---- Functions that each sensor defines, like InitSensor of the base class, which is also called after an error
  //
  // ProgramMode writes the registers and the line length for the present size. A sensor that does this in InitSensor
  // doesn't define ProgramMode.
  virtual void ProgramMode() {}
  virtual void Standby() = 0;
  // Returns the number of rows that are sent below the picture.
  virtual int MoreRows(uint32_t index) const { return (void)index, 0; }

  // ---- Steps from which the sensor classes build the functions above
  bool usb3() const { return has(ZENTRIX_FLAG_USB3); }  // whether this is a USB3 camera at a USB3 port
  bool has_second_id() const;                           // whether the camera has the second USB product id of its model
  void WriteLineLength(int length);  // writes only the line length; the exposure must be written afterwards

  bool AfterOpen() override;
  int GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool still) override;
  uint32_t ExposedLines(double time) const override;
  void SetExposureTime(uint32_t time) override;

  // The classes of sensors and models set these two fields.
  // Whether lines that a long exposure has made longer keep that length until the line timing changes.
  bool keeps_long_lines_ = false;
  bool has_extra_byte_ = true;  // whether controllers from revision 3 on send a byte after each frame

 private:
  const int lost_;
  std::atomic<bool> extra_byte_{false};
};
