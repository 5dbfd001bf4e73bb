// The sensor of 4632 x 3488 pixels, behind an FPGA that makes the frame. The sensor's registers have 16 bits.
#pragma once
#include "camlib/models/usb3sony/group.h"

class CUsb3Sensor16M2 : public CUsb3SonyGroup {
 public:
  CUsb3Sensor16M2(const MemberInfo& info, const CameraOpen& how);
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;

 private:
  bool InitSensor() override;
  FrameTiming Expose(uint32_t time) const override;
  void SetExposureTime(uint32_t time) override;
  void SetGain(uint16_t percent) override;
  void WriteSensorMode(int mode);
  void WriteFpgaMode();
};
