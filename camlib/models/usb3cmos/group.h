// USB3 cameras without an FPGA, or with one that only cuts the picture: the controller writes the sensor's registers.
#pragma once
#include "camlib/models/direct_cmos.h"

class CUsb3CmosGroup : public CLargeCmosGroup {
 public:
  // `lost` is a number of clocks. ExposedLines subtracts it from the exposure time before it converts the time to
  // lines.
  CUsb3CmosGroup(const MemberInfo& info, const CameraOpen& how, const DirectCmosSensor& sensor, int lost = 0);
  bool StartSensor(uint32_t index) override;
  void StopSensor() override;
  void RecoverFromError(int code) override;

 protected:
  // ---- Functions that the sensor classes define
  //
  // Writes the registers and the line length for the present size. Called after InitSensor(), both when the sensor
  // starts and after an error. Does nothing for sensors whose InitSensor() has already written all this.
  virtual void ProgramMode() {}
  virtual void Standby() = 0;
  // Returns the number of rows that are sent below the picture.
  virtual int MoreRows(uint32_t index) const { return (void)index, 0; }

  // ---- Helpers that the sensor classes call in the functions above
  bool usb3() const { return has(ZENTRIX_FLAG_USB3); }  // whether this is a USB3 camera at a USB3 port
  bool has_second_id() const;                           // whether the camera has the second USB product id of its model
  void WriteLineLength(int length);  // writes only the line length; the exposure must be written afterwards

  bool AfterOpen() override;
  int GrabFrame(CameraBuffer& slot, uint32_t index, platform::Event* stop, bool still) override;
  uint32_t ExposedLines(double time) const override;
  void SetExposureTime(uint32_t time) override;

  // Derived classes can change the values of the next two fields.
  //
  // A long exposure may need longer lines. This field tells whether later, shorter exposures keep that line length
  // until the line timing changes.
  bool keeps_long_lines_ = false;
  bool has_extra_byte_ = true;  // whether controllers from revision 3 on send a byte after each frame

 private:
  const int lost_;
  std::atomic<bool> extra_byte_{false};
};
