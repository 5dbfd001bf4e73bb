// The sensor of 2048 x 1536 pixels. Its members differ in clock and blanks.
#pragma once
#include "camlib/models/usb2cmos/group.h"

class CUsb2Sensor3M1 : public CUsb2CmosGroup {
 public:
  struct Timing {      // of a speed level
    uint16_t divider;  // of the pixel clock: 1, 2 or 4
    struct {
      uint16_t horizontal, vertical;
    } blank[3];  // by mode: full, half and third size
  };
  CUsb2Sensor3M1(const MemberInfo& info, const CameraOpen& how, const Timing* timing);

  bool StartSensor(uint32_t index) override;
  void StopSensor() override;
  void SwitchResolution(uint32_t index, bool entering_still) override;
  void WriteRoi(const RawRect& window) override;

 protected:
  void InitSensor();
  void SetExposureTime(uint32_t time) override;
  void SetGain(uint16_t percent) override;

 private:
  void WriteWindow(const RawRect& window);
  void WriteBlanks(int divider, uint16_t horizontal, uint16_t vertical, int width);
  void ReinitMode();
  void WriteExposure(uint32_t time, int divider);

  const Timing* const timing_;
  std::atomic<int> mode_, blank_{0}, width_{0};
};
